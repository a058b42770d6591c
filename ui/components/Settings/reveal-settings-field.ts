import { nextTick } from 'vue'

const FLASH_MS = 1200
const ATTEMPTS = 20

const flashes = new WeakMap<Element, ReturnType<typeof setTimeout>>()

function flash(element: HTMLElement): void {
  clearTimeout(flashes.get(element))
  element.dataset.settingsFlash = ''
  flashes.set(
    element,
    setTimeout(() => delete element.dataset.settingsFlash, FLASH_MS),
  )
}

/** So that a row that was found can be changed at once. */
function focusControl(field: HTMLElement): void {
  const control =
    field.querySelector<HTMLElement>(
      '[role="switch"], [role="slider"], input, textarea, [role="combobox"], [aria-haspopup="listbox"], [role="radio"][tabindex="0"]',
    ) ?? field.querySelector('button')
  control?.focus({ preventScroll: true })
}

/** Brings a row into view and lights it up. The page that holds it may still be loading. */
export async function revealSettingsField(
  id: string,
  body: () => HTMLElement | null,
  { keepsKeyboard = false } = {},
): Promise<boolean> {
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    await nextTick()
    await new Promise(requestAnimationFrame)
    const field = body()?.querySelector<HTMLElement>(`[data-settings-field="${CSS.escape(id)}"]`)
    if (!field) continue
    // What doesn't fit is read from its beginning.
    const place = field.offsetHeight > innerHeight ? 'start' : 'center'
    // Who is at work on the page keeps it where it is, if the row can be seen.
    field.scrollIntoView({ block: keepsKeyboard ? 'nearest' : place })
    flash(field)
    if (!keepsKeyboard) focusControl(field)
    return true
  }
  return false
}
