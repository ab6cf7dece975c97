// One step of painting on the graphics processor: a program that writes each texel of a part of a texture once.
import { compileProgram } from "./glProgram.ts";
import type { IntTexture, TextureRect } from "./intTexture.ts";

/** Whole numbers, yes or no, and textures by the names that the program knows them by. */
export type Uniforms = Readonly<Record<string, number | boolean | ArrayLike<number> | IntTexture>>;

interface Input {
  readonly location: WebGLUniformLocation | null;
  readonly type: GLenum;
  /** Of the texture unit, for a sampler. */
  readonly unit: number;
}

export class PassProgram {
  private readonly gl: WebGL2RenderingContext;
  private readonly program: WebGLProgram;
  private readonly inputs = new Map<string, Input>();

  constructor(gl: WebGL2RenderingContext, fragment: string) {
    this.gl = gl;
    this.program = compileProgram(gl, fragment);
    let units = 0;
    const count: number = gl.getProgramParameter(this.program, gl.ACTIVE_UNIFORMS);
    for (let i = 0; i < count; i += 1) {
      const found = gl.getActiveUniform(this.program, i);
      if (!found) continue;
      const isSampler = found.type === gl.INT_SAMPLER_2D || found.type === gl.UNSIGNED_INT_SAMPLER_2D;
      const location = gl.getUniformLocation(this.program, found.name);
      this.inputs.set(found.name.replace("[0]", ""), { location, type: found.type, unit: isSampler ? units : -1 });
      if (isSampler) units += 1;
    }
  }

  /** Into the texture that the framebuffer at hand draws into. Uniforms keep what they were last given. */
  run(uniforms: Uniforms, { x, y, width, height }: TextureRect): void {
    const { gl } = this;
    gl.useProgram(this.program);
    for (const [name, value] of Object.entries(uniforms)) {
      const input = this.inputs.get(name);
      if (input) this.set(input, value);
    }
    gl.viewport(x, y, width, height);
    gl.drawArrays(gl.TRIANGLES, 0, 3);
  }

  private set({ location, type, unit }: Input, value: Uniforms[string]): void {
    const { gl } = this;
    if (typeof value === "object" && "texture" in value) {
      gl.activeTexture(gl.TEXTURE0 + unit);
      gl.bindTexture(gl.TEXTURE_2D, value.texture);
      gl.uniform1i(location, unit);
      return;
    }
    const numbers = typeof value === "object" ? Int32Array.from(value) : Int32Array.of(Number(value));
    if (numbers.length === 0) return;
    if (type === gl.INT_VEC2) gl.uniform2iv(location, numbers);
    else if (type === gl.INT_VEC3) gl.uniform3iv(location, numbers);
    else if (type === gl.INT_VEC4) gl.uniform4iv(location, numbers);
    else gl.uniform1iv(location, numbers);
  }

  dispose(): void {
    this.gl.deleteProgram(this.program);
  }
}
