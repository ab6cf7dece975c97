/**
 * Types imports of magvar as one function with a read-only result.
 */
declare module "magvar" {
  export function calculateMagneticField(
    decimalYear: number,
    lat: number,
    lon: number,
  ): { readonly declination: number; readonly h: number };
}
