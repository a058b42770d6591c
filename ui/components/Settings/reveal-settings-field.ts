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

function focusControl(field: HTMLElement): void {
  const control =
    field.querySelector<HTMLElement>(
      '[role="switch"], [role="slider"], input, textarea, [role="combobox"], [aria-haspopup="listbox"], [role="radio"][tabindex="0"]',
    ) ?? field.querySelector('button')
  control?.focus({ preventScroll: true })
}

/** Scrolls to a setting and highlights it. Waits for its page if this is still being loaded. */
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
    const place = field.offsetHeight > innerHeight ? 'start' : 'center'
    // If the person is working on the page, scroll only as far as necessary.
    field.scrollIntoView({ block: keepsKeyboard ? 'nearest' : place })
    flash(field)
    if (!keepsKeyboard) focusControl(field)
    return true
  }
  return false
}
