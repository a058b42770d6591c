/*
 * Reads the theme's colors from the computed style of a page and reports them when they differ
 * from the last report. Mutations and load events go to `queue`, which combines them into one
 * `check` in a microtask; `check` reads, compares and calls `tell`.
 */
import {
  collectTheme,
  type ExtensionThemeSnapshot,
  validateThemeSnapshot,
} from '@/model/extensions/theme-snapshot.ts'
import './extension-colors.css'

function readThemeSnapshot(page: Document): ExtensionThemeSnapshot | null {
  const { defaultView: window, documentElement: root } = page
  if (!window || !root) return null
  const [isDark, isLight] = [root.classList.contains('dark'), root.classList.contains('light')]
  // If both classes are set, the color scheme is just being changed.
  if (isDark && isLight) return null
  try {
    const style = window.getComputedStyle(root)
    // Without either class the theme counts as light.
    const theme = collectTheme(isDark ? 'dark' : 'light', name => style.getPropertyValue(name).trim())
    const { CSS } = window as unknown as { CSS?: { supports: (name: string, value: string) => boolean } }
    return validateThemeSnapshot(theme, CSS && (text => CSS.supports('color', text)))
  } catch {
    return null
  }
}

/** Reports the theme now and after each change; null while it can't be read. */
export function watchThemeSnapshot(
  page: Document,
  tell: (theme: ExtensionThemeSnapshot | null) => void,
): () => void {
  const { defaultView: window, documentElement: root, head } = page
  if (!window || !root || !head || !('MutationObserver' in window)) {
    tell(null)
    return () => {}
  }
  let lastReported: string | undefined
  let isStopped = false
  let isQueued = false
  /** Counts mutations, to notice those that happen while the theme is being read. */
  let changes = 0
  function check(): void {
    isQueued = false
    if (isStopped) return
    const before = changes
    const theme = readThemeSnapshot(page)
    // `takeRecords` empties the observer's list, so its callback won't run for these mutations.
    // Discard what was read and queue another check by hand.
    if (observer.takeRecords().length || changes !== before) return queue()
    const text = JSON.stringify(theme)
    // Null becomes the text 'null', which differs from the initial undefined, so an unreadable
    // theme is reported the first time too.
    if (text === lastReported) return
    lastReported = text
    tell(theme)
  }
  function queue(): void {
    changes++
    if (isQueued) return
    isQueued = true
    queueMicrotask(check)
  }
  const observer = new MutationObserver(queue)
  observer.observe(root, { attributeFilter: ['class', 'style', 'data-window-vibrancy'] })
  observer.observe(head, { childList: true, subtree: true, characterData: true, attributes: true })
  // `load` and `error` don't bubble, so they are caught in the capture phase. A style sheet that
  // finishes loading changes colors without a mutation.
  for (const event of ['load', 'error']) page.addEventListener(event, queue, true)
  queue()
  return () => {
    isStopped = true
    observer.disconnect()
    for (const event of ['load', 'error']) page.removeEventListener(event, queue, true)
  }
}
