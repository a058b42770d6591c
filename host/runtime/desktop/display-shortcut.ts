import { XDisplay } from './x-display.ts'

const KEY_PRESS = 2
const MODIFIERS: Record<string, number> = { shift: 1, mod: 4, ctrl: 4, alt: 8, meta: 0x40 }
/** Modifier masks of caps lock and num lock, which must be ignored. */
const LOCKS = [0, 2, 0x10, 0x12]
/** X keysyms of keys that type no character; for characters the keysym is the character code. */
const SIGNS: Record<string, number> = {
  space: 0x20,
  backspace: 0xff08,
  tab: 0xff09,
  enter: 0xff0d,
  escape: 0xff1b,
  home: 0xff50,
  arrowleft: 0xff51,
  arrowup: 0xff52,
  arrowright: 0xff53,
  arrowdown: 0xff54,
  pageup: 0xff55,
  pagedown: 0xff56,
  end: 0xff57,
  printscreen: 0xff61,
  insert: 0xff63,
  delete: 0xffff,
}
const FIRST_F = 0xffbe

function signOf(name: string): number | undefined {
  const [, number] = /^f(\d+)$/.exec(name) ?? []
  if (number) return FIRST_F + Number(number) - 1
  return name.length === 1 ? name.charCodeAt(0) : SIGNS[name]
}
/** The keycode and modifier mask for a shortcut on this keyboard. */
export function findKey(
  binding: string,
  keyboard: ReadonlyMap<number, readonly number[]>,
): { key: number; modifiers: number } | null {
  const parts = binding.toLowerCase().split('+')
  const sign = signOf(parts.pop()!)
  // Includes characters that need Shift, such as digits on French keyboards.
  const typing = [0, 1].flatMap(level => [...keyboard].filter(([, signs]) => signs[level] === sign))
  if (!sign || !typing[0]) return null
  return { key: typing[0][0], modifiers: parts.reduce((held, part) => held | (MODIFIERS[part] ?? 0), 0) }
}

/** Registers a system-wide shortcut under X11; null elsewhere. */
export function grabDisplayShortcut(binding: string, pressed: () => void): Promise<(() => void) | null> {
  // Under Wayland the X server only receives keys for its own windows.
  if (process.env.WAYLAND_DISPLAY) return Promise.resolve(null)
  return new Promise(resolve => {
    const ended = XDisplay.use(async display => {
      const found = findKey(binding, await display.keyboard())
      if (!found) return
      await display.grabKey(
        found.key,
        LOCKS.map(lock => found.modifiers | lock),
      )
      resolve(() => display.close())
      for (;;) if ((await display.nextEvent())[0] === KEY_PRESS) pressed()
    }, null)
    void ended.then(() => resolve(null))
  })
}
