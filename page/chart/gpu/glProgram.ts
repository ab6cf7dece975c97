// Programs of the chart's own layers.

/** One triangle over the whole viewport, of three vertices without attributes. */
export const FULL_SCREEN = `#version 300 es
void main() {
  gl_Position = vec4(float((gl_VertexID & 1) << 2) - 1.0, float((gl_VertexID & 2) << 1) - 1.0, 0.0, 1.0);
}`;

/** Throws what the driver says, by the program's name. */
export function compileProgram(
  gl: WebGL2RenderingContext,
  fragment: string,
  name = "chart",
  vertex = FULL_SCREEN,
): WebGLProgram {
  const program = gl.createProgram();
  const shaders = [
    [gl.createShader(gl.VERTEX_SHADER), vertex],
    [gl.createShader(gl.FRAGMENT_SHADER), fragment],
  ] as const;
  try {
    for (const [shader, source] of shaders) {
      if (!program || !shader || gl.isContextLost()) throw new Error(`${name} program: the WebGL context is lost`);
      gl.shaderSource(shader, source);
      gl.compileShader(shader);
      if (!gl.getShaderParameter(shader, gl.COMPILE_STATUS)) {
        throw new Error(`${name} shader: ${gl.getShaderInfoLog(shader)}`);
      }
      gl.attachShader(program, shader);
    }
    gl.linkProgram(program);
    if (!gl.getProgramParameter(program, gl.LINK_STATUS)) {
      throw new Error(`${name} program: ${gl.getProgramInfoLog(program)}`);
    }
    return program;
  } catch (error) {
    gl.deleteProgram(program);
    throw error;
  } finally {
    // The linked program keeps what it needs.
    for (const [shader] of shaders) gl.deleteShader(shader);
  }
}

/** Where a program takes the uniform of a name; each is asked for once. */
export type UniformLookup = (name: string) => WebGLUniformLocation | null;

export function uniformLookup(gl: WebGL2RenderingContext, program: WebGLProgram): UniformLookup {
  const locations = new Map<string, WebGLUniformLocation | null>();
  return (name) => {
    let location = locations.get(name);
    if (location === undefined) {
      location = gl.getUniformLocation(program, name);
      locations.set(name, location);
    }
    return location;
  };
}
