/*
 * Compiles the glow shaders into one WebGL program and draws any number of glows with it. Each
 * draw renders into the shared offscreen canvas and copies the picture to the glow's own 2D
 * canvas, so one WebGL context is enough. The program, buffer and attribute are set up once at
 * creation, and draw relies on them staying bound.
 */
import type { GlowGeometry, GlowTheme } from './glow-geometry.ts'
import { GLYPH_RAIN_SHADER, VERTEX_SHADER } from './glyph-rain-shader.ts'

export interface DrawnGlow {
  canvas: HTMLCanvasElement
  context: CanvasRenderingContext2D
  geometry: GlowGeometry
  /** Random number by which the animations of several glows differ. */
  seed: number
}
export interface GlowProgram {
  draw: (glow: DrawnGlow, seconds: number, theme: GlowTheme) => void
  dispose: () => void
}
/** A single triangle that covers the viewport. */
const CORNERS = new Float32Array([-1, -1, 3, -1, -1, 3])

/** Returns null when the shaders don't compile or link. */
export function createGlowProgram(
  offscreen: HTMLCanvasElement,
  gl: WebGLRenderingContext,
): GlowProgram | null {
  const program = gl.createProgram()
  const buffer = gl.createBuffer()
  const shaders: WebGLShader[] = []
  function dispose(): void {
    for (const shader of shaders) gl.deleteShader(shader)
    gl.deleteProgram(program)
    gl.deleteBuffer(buffer)
  }
  function compile(type: number, source: string): boolean {
    const shader = gl.createShader(type)
    if (!shader || !program) return false
    // Kept before compiling, so that dispose also deletes a shader that fails.
    shaders.push(shader)
    gl.shaderSource(shader, source)
    gl.compileShader(shader)
    gl.attachShader(program, shader)
    return gl.getShaderParameter(shader, gl.COMPILE_STATUS) === true
  }
  const isCompiled =
    compile(gl.VERTEX_SHADER, VERTEX_SHADER) && compile(gl.FRAGMENT_SHADER, GLYPH_RAIN_SHADER)
  if (isCompiled) {
    // The location only takes effect if it is bound before linking. The attribute setup below
    // relies on it being 0.
    gl.bindAttribLocation(program, 0, 'a')
    gl.linkProgram(program)
  }
  if (!isCompiled || gl.getProgramParameter(program, gl.LINK_STATUS) !== true) {
    dispose()
    return null
  }
  gl.useProgram(program)
  gl.bindBuffer(gl.ARRAY_BUFFER, buffer)
  gl.bufferData(gl.ARRAY_BUFFER, CORNERS, gl.STATIC_DRAW)
  gl.enableVertexAttribArray(0)
  gl.vertexAttribPointer(0, 2, gl.FLOAT, false, 0, 0)

  // Null is stored as well, for names the shader doesn't use. WebGL ignores values set at a null
  // location.
  const locations = new Map<string, WebGLUniformLocation | null>()
  // The number of values selects the uniform's type: one is a float, two a vec2, three a vec3. It
  // must match the declaration in the shader.
  function set(name: string, ...values: readonly number[]): void {
    if (!locations.has(name)) locations.set(name, gl.getUniformLocation(program, name))
    const at = locations.get(name)!
    if (values.length === 1) gl.uniform1f(at, values[0]!)
    else if (values.length === 2) gl.uniform2fv(at, values)
    else gl.uniform3fv(at, values)
  }
  return {
    dispose,
    draw({ canvas, context, geometry, seed }, seconds, theme) {
      const { height, width } = canvas
      // The shared canvas only grows here, as resizing for every glow would be costly. After glows
      // of 300×40 and 100×200 pixels it measures 300×200, and the first one is then copied from
      // row 160 on.
      if (offscreen.width < width) offscreen.width = width
      if (offscreen.height < height) offscreen.height = height
      gl.viewport(0, 0, width, height)
      gl.clearColor(0, 0, 0, 0)
      gl.clear(gl.COLOR_BUFFER_BIT)
      set('u_res', geometry.width, geometry.height)
      set('u_off', geometry.offsetX, geometry.offsetY)
      set('u_box', geometry.halfWidth, geometry.halfHeight)
      set('u_r', geometry.radius)
      set('u_bw', geometry.border)
      set('u_t', seconds)
      set('u_seed', seed)
      set('u_dpr', geometry.dpr)
      set('u_light', Number(theme.light))
      for (const name of ['C_O', 'C_A', 'C_R', 'C_V', 'C_W', 'C_E', 'u_text'] as const)
        set(name, ...theme[name])
      set('u_ground', ...theme.field)
      gl.drawArrays(gl.TRIANGLES, 0, 3)
      // Transparent pixels don't replace what is there, so the last frame would show through
      // without this.
      context.clearRect(0, 0, width, height)
      // WebGL counts rows from the bottom, so the picture is in the lowest rows of the shared canvas.
      context.drawImage(offscreen, 0, offscreen.height - height, width, height, 0, 0, width, height)
    },
  }
}
