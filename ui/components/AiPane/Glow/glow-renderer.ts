/*
 * Keeps the registered glows and draws the visible ones with a shared program. Changes of size,
 * theme or visibility end in kick, which draws at once and starts the loop if anything animates.
 * The loop stops by itself when nothing does, so whatever makes a glow visible must call kick
 * again. The first registration sets up the page listeners, and removing the last glow releases
 * them and the program. If the WebGL context is lost, the glows switch to their fallback.
 */
import { fitGlowCanvas, type GlowTheme, readGlowTheme } from './glow-geometry.ts'
import { createGlowProgram, type DrawnGlow, type GlowProgram } from './glow-program.ts'

export interface GlowRegistration {
  canvas: HTMLCanvasElement
  host: Element
  reducedMotion: boolean
  /**
   * Called with false after each drawn frame too, so it must be cheap and bear repetition.
   */
  onFallback: (isFallback: boolean) => void
}
interface Glow extends GlowRegistration, DrawnGlow {
  isInView: boolean
  /** Whether the geometry must be measured again before the next frame. */
  isDirty: boolean
}

/** If the system asks for reduced motion, a still picture is shown: the animation at this time. */
const STILL_SECONDS = 5
/** Frames per second for all glows together. */
function glowFrameRate(animating: number): number {
  if (animating <= 0) return 0
  return animating > 4 ? 30 : 60
}
const UNSEEN = '[inert], [aria-hidden="true"]'

/** Draws all glows of the page with one WebGL program, and only those that are visible. */
function createGlowRenderer(): (request: GlowRegistration) => () => void {
  const glows = new Set<Glow>()
  const offscreen = document.createElement('canvas')
  const started = performance.now()
  // Undefined until a context is first requested, null if there is none. A null result isn't tried
  // again.
  let gl: WebGLRenderingContext | null | undefined
  let program: GlowProgram | null = null
  let theme: GlowTheme | null = null
  let frame = 0
  let lastDrawn: number | null = null
  let made = 0
  let stopWatching = (): void => {}

  const isSeen = ({ host, isInView }: Glow) => isInView && !document.hidden && !host.closest(UNSEEN)
  const countAnimating = () => [...glows].filter(glow => !glow.reducedMotion && isSeen(glow)).length

  function drawAll(now: number): void {
    // Without a program the list is empty, which is why the program and theme can be asserted
    // below.
    const seen = program ? [...glows].filter(isSeen) : []
    if (seen.length) theme ??= readGlowTheme()
    for (const glow of seen) {
      if (glow.reducedMotion && !glow.isDirty) continue
      if (glow.isDirty) glow.geometry = fitGlowCanvas(glow.canvas, glow.host)
      // Unseen glows keep their mark and are measured once they are visible.
      glow.isDirty = false
      program!.draw(glow, glow.reducedMotion ? STILL_SECONDS : (now - started) / 1000, theme!)
      glow.onFallback(false)
    }
  }
  function loop(now: number): void {
    const rate = program ? glowFrameRate(countAnimating()) : 0
    if (!rate) return
    const interval = 1000 / rate
    // At 30 frames per second the interval is 33.3 ms. If a frame comes 40 ms after the last, it
    // counts as 6.7 ms late, and the next one is due in 26.7 ms.
    const since = lastDrawn === null ? interval : now - lastDrawn
    if (since >= interval) {
      drawAll(now)
      // Count from the planned time of the frame, not the actual one. A late frame then doesn't delay all that follow.
      lastDrawn = lastDrawn === null ? now : now - (since % interval)
    }
    frame = requestAnimationFrame(loop)
  }
  function kick(): void {
    // Otherwise each call would start another loop beside the running one.
    cancelAnimationFrame(frame)
    drawAll(performance.now())
    if (program && countAnimating()) frame = requestAnimationFrame(loop)
  }
  function measureAgain(): void {
    for (const glow of glows) glow.isDirty = true
    kick()
  }
  function takeTheme(): void {
    // Also marks the glows as dirty, since still pictures are only redrawn then.
    theme = null
    measureAgain()
  }

  const sizes = new ResizeObserver(measureAgain)
  const views = new IntersectionObserver(entries => {
    for (const { isIntersecting, target } of entries)
      for (const glow of glows)
        if (glow.host === target) Object.assign(glow, { isInView: isIntersecting, isDirty: true })
    kick()
  })
  function watchPage(): () => void {
    // When text changes, the target is a text node, so its parent is checked instead.
    const isStyle = ({ addedNodes, removedNodes, target }: MutationRecord) =>
      !!(target instanceof Element ? target : target.parentElement)?.closest('style') ||
      [...addedNodes, ...removedNodes].some(node => node instanceof HTMLStyleElement)
    const observers = [
      new MutationObserver(takeTheme),
      new MutationObserver(records => records.some(isStyle) && takeTheme()),
      new MutationObserver(kick),
    ] as const
    const [root, styles, hidden] = observers
    root.observe(document.documentElement, { attributeFilter: ['class', 'style'] })
    styles.observe(document.head, { subtree: true, childList: true, characterData: true, attributes: true })
    // This affects which glows are seen, but not their size or colours, so kick is enough.
    hidden.observe(document.body, { subtree: true, attributeFilter: ['inert', 'aria-hidden'] })
    const end = new AbortController()
    document.addEventListener('visibilitychange', kick, end)
    // Moving the window to another screen or zooming changes the device pixel ratio. Both cause a resize event.
    window.addEventListener('resize', measureAgain, end)
    return () => {
      end.abort()
      for (const observer of observers) observer.disconnect()
    }
  }

  function ensureProgram(): GlowProgram | null {
    if (gl === undefined) {
      gl = offscreen.getContext('webgl', { antialias: false, preserveDrawingBuffer: true })
      offscreen.addEventListener('webglcontextlost', event => {
        // Without this, the browser wouldn't restore the context.
        event.preventDefault()
        program = null
        cancelAnimationFrame(frame)
        for (const { onFallback } of glows) onFallback(true)
      })
      offscreen.addEventListener('webglcontextrestored', () => {
        // If no glows are left, the next registration creates the program.
        if (glows.size && ensureProgram()) measureAgain()
      })
    }
    if (gl && !gl.isContextLost()) program ??= createGlowProgram(offscreen, gl)
    return program
  }

  return request => {
    const { canvas, host, onFallback } = request
    const context = canvas.getContext('2d')
    if (!context || !ensureProgram()) {
      onFallback(true)
      return () => {}
    }
    const glow: Glow = {
      ...request,
      context,
      seed: made++ * 1.37 + 0.4,
      geometry: fitGlowCanvas(canvas, host),
      isInView: false,
      isDirty: true,
    }
    // Must come before adding the glow, as the empty set marks the first one.
    if (!glows.size) stopWatching = watchPage()
    glows.add(glow)
    onFallback(false)
    sizes.observe(host)
    // For a host that isn't observed yet, the observer reports the current state by itself. Until
    // then the glow counts as out of view and isn't drawn.
    views.observe(host)
    kick()
    return () => {
      glows.delete(glow)
      // Another glow may have the same host and still need the observers.
      if (![...glows].some(other => other.host === host)) {
        sizes.unobserve(host)
        views.unobserve(host)
      }
      kick()
      if (glows.size) return
      stopWatching()
      program?.dispose()
      // The next registration then builds a new program and reads the theme again. The context is
      // kept, as gl stays set.
      program = theme = lastDrawn = null
      // Frees the memory of the picture. Drawing enlarges the canvas again.
      offscreen.width = offscreen.height = 1
    }
  }
}

let register: ReturnType<typeof createGlowRenderer> | undefined
export function registerGlowEffect(request: GlowRegistration): () => void {
  // Created on first use, so that importing the module doesn't need a document.
  register ??= createGlowRenderer()
  return register(request)
}
