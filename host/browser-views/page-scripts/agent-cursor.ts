/**
 * Draws an agent's pointer and brief effects above a page. Each call of agentCursor runs one
 * command, and the overlay is kept in a global of the page between calls, so the pointer stays
 * where the last move left it. Conceal and reveal only switch the overlay's visibility. A move
 * resolves after its glide, while the other commands start an effect and don't wait for its end.
 */
export type AgentCursorCommand =
  | { op: 'move'; x: number; y: number; ms: number }
  | { op: 'click'; x: number; y: number }
  | { op: 'highlight'; x: number; y: number; width: number; height: number }
  | { op: 'scroll'; x: number; y: number; down: boolean }
  | { op: 'conceal' | 'reveal' }

/** Shows an agent's cursor and actions in the page. Runs in the page, so it can't use anything from outside. */
export async function agentCursor(command: AgentCursorCommand): Promise<void> {
  interface Overlay {
    host: HTMLElement
    root: ShadowRoot
    pointer: SVGSVGElement
    timer?: ReturnType<typeof setTimeout>
  }
  const NAME = '__velmoraAgentCursor'
  const RESTS_MS = 4000
  const EFFECT_MS = 1000
  const ACCENT = '#7c5cff'
  const shared = globalThis as unknown as Record<string, Overlay | undefined>

  function create(): Overlay {
    // The host covers the whole viewport, so it needs pointer-events: none for the person's clicks
    // to reach the page below.
    const host = document.createElement('velmora-agent-cursor')
    host.style.cssText =
      'all: initial; position: fixed; inset: 0; pointer-events: none; z-index: 2147483647; contain: strict'
    const root = host.attachShadow({ mode: 'open' })
    // A constructed style sheet works under any content security policy of the page, unlike a style element.
    const sheet = new CSSStyleSheet()
    sheet.replaceSync(`
      svg, div { position: absolute; left: 0; top: 0 }
      svg { opacity: 0; filter: drop-shadow(0 1px 3px rgb(0 0 0 / .35)) }
      div { box-sizing: border-box; color: ${ACCENT} }
    `)
    root.adoptedStyleSheets = [sheet]
    const pointer = document.createElementNS('http://www.w3.org/2000/svg', 'svg')
    const arrow = document.createElementNS('http://www.w3.org/2000/svg', 'path')
    for (const [name, value] of Object.entries({ width: 22, height: 22, viewBox: '0 0 22 22' }))
      pointer.setAttribute(name, String(value))
    const look = {
      d: 'M3 2 L19 9.5 L11.8 12 L9 19 Z',
      fill: ACCENT,
      stroke: 'white',
      'stroke-width': 1.6,
      'stroke-linejoin': 'round',
    }
    for (const [name, value] of Object.entries(look)) arrow.setAttribute(name, String(value))
    pointer.append(arrow)
    pointer.style.transform = `translate(${innerWidth / 2}px, ${innerHeight / 2}px)`
    root.append(pointer)
    document.documentElement.append(host)
    return { host, root, pointer }
  }
  const known = shared[NAME]
  // The page may have removed the host from its document while the global remains. A detached
  // overlay would draw nothing, so a new one is made.
  const overlay = known?.host.isConnected ? known : (shared[NAME] = create())
  const { host, pointer, root } = overlay

  function add(style: string, text: string, frames: Keyframe[], duration: number): void {
    const effect = document.createElement('div')
    effect.style.cssText = style
    effect.textContent = text
    root.append(effect)
    effect.animate(frames, { duration, easing: 'ease-out', fill: 'forwards' })
    // The longest animation here takes 900 ms, so it is over before the removal at 1000 ms. Until
    // then, fill: 'forwards' holds the last frame, without which the effect would show again.
    setTimeout(() => effect.remove(), EFFECT_MS)
  }
  const fades = [{ opacity: 1 }, { opacity: 1, offset: 0.6 }, { opacity: 0 }]

  // Only conceal and reveal have no position. They return before the timer is touched, so a
  // screenshot doesn't make the pointer stay longer.
  if (!('x' in command)) {
    host.style.visibility = command.op === 'conceal' ? 'hidden' : 'visible'
    return
  }
  // Each command with a position starts the countdown anew. Otherwise the timer of an earlier
  // command could hide the pointer during this one.
  clearTimeout(overlay.timer)
  overlay.timer = setTimeout(() => (pointer.style.opacity = '0'), RESTS_MS)
  if (command.op === 'move') {
    const { ms, x, y } = command
    // Reading the layout applies the start position, from which the transition begins.
    pointer.getBoundingClientRect()
    pointer.style.transition = `transform ${ms}ms cubic-bezier(.2,.7,.2,1), opacity 300ms`
    pointer.style.opacity = '1'
    // The arrow's tip lies at (3, 2) in the drawing, so the shift puts the tip on the target. For
    // x = 100 and y = 50, the drawing moves to (97, 48).
    pointer.style.transform = `translate(${x - 3}px, ${y - 2}px)`
    await new Promise(resolve => setTimeout(resolve, ms))
    return
  }
  pointer.style.opacity = '1'
  const { x, y } = command
  // The ring is 28px wide, so starting 14px to the left and above centres it on the point. The
  // highlight surrounds its box with 4px on each side: a width of 100 becomes 108.
  if (command.op === 'click')
    add(
      `left: ${x - 14}px; top: ${y - 14}px; width: 28px; height: 28px; border: 2px solid; border-radius: 50%`,
      '',
      [
        { transform: 'scale(.4)', opacity: 1 },
        { transform: 'scale(1.6)', opacity: 0 },
      ],
      450,
    )
  else if (command.op === 'highlight')
    add(
      `left: ${x - 4}px; top: ${y - 4}px; width: ${command.width + 8}px; height: ${command.height + 8}px; border: 2px solid; border-radius: 6px`,
      '',
      fades,
      900,
    )
  else
    add(
      `left: ${x - 14}px; top: ${y - 20}px; width: 28px; font: 700 28px/40px system-ui; text-align: center`,
      command.down ? '↓' : '↑',
      fades,
      600,
    )
}
