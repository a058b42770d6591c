/** All lengths in CSS pixels. */
export interface GlowGeometry {
  width: number
  height: number
  /** Distance between the centres of the canvas and the host element. */
  offsetX: number
  offsetY: number
  halfWidth: number
  halfHeight: number
  radius: number
  border: number
  dpr: number
}

/** How far the glow extends beyond the host, in pixels. */
const BLEED = 8

/** Places the canvas around the host element. Its edges are at whole device pixels, so that it isn't blurred. */
export function fitGlowCanvas(canvas: HTMLCanvasElement, host: Element): GlowGeometry {
  const dpr = window.devicePixelRatio || 1
  const frame = canvas.parentElement!.getBoundingClientRect()
  const box = host.getBoundingClientRect()
  const snap = (edge: number) => Math.round((edge - BLEED) * dpr) / dpr
  const measure = (length: number) => Math.max(1, Math.round((length + 2 * BLEED) * dpr))
  const [left, top] = [snap(frame.left), snap(frame.top)]
  const [pixelWidth, pixelHeight] = [measure(frame.width), measure(frame.height)]
  const [width, height] = [pixelWidth / dpr, pixelHeight / dpr]
  Object.assign(canvas.style, {
    left: `${-BLEED}px`,
    top: `${-BLEED}px`,
    width: `${width}px`,
    height: `${height}px`,
    transformOrigin: '0 0',
    transform: `translate(${left - frame.left + BLEED}px, ${top - frame.top + BLEED}px)`,
  })
  // Only assign a new size, as assigning the same one would clear the canvas.
  if (canvas.width !== pixelWidth) canvas.width = pixelWidth
  if (canvas.height !== pixelHeight) canvas.height = pixelHeight
  const style = getComputedStyle(host)
  return {
    width,
    height,
    offsetX: box.left + box.width / 2 - left - width / 2,
    offsetY: box.top + box.height / 2 - top - height / 2,
    halfWidth: box.width / 2,
    halfHeight: box.height / 2,
    radius: Number.parseFloat(style.borderTopLeftRadius) || 0,
    border: Math.max(1, Number.parseFloat(style.borderTopWidth) || 0),
    dpr,
  }
}

type Rgb = [red: number, green: number, blue: number]
const COLORS = {
  C_O: '--color-orvo-400',
  C_A: '--color-amber-400',
  C_R: '--color-rose-400',
  C_V: '--color-violet-400',
  C_W: '--color-orvo-50',
  C_E: '--color-orange-500',
  u_text: '--ui-text',
  field: '--ui-bg',
}
export type GlowTheme = Record<keyof typeof COLORS, Rgb> & { light: boolean }

export function readGlowTheme(): GlowTheme {
  const root = document.documentElement
  const style = getComputedStyle(root)
  const canvas = document.createElement('canvas')
  canvas.width = canvas.height = 1
  const paint = canvas.getContext('2d', { willReadFrequently: true })!
  function read(name: string): Rgb {
    paint.fillStyle = style.getPropertyValue(name)
    paint.fillRect(0, 0, 1, 1)
    const [red = 0, green = 0, blue = 0] = paint.getImageData(0, 0, 1, 1).data
    return [red / 255, green / 255, blue / 255]
  }
  const colors = Object.entries(COLORS).map(([key, name]) => [key, read(name)] as const)
  return {
    ...(Object.fromEntries(colors) as Record<keyof typeof COLORS, Rgb>),
    light: !root.classList.contains('dark'),
  }
}
