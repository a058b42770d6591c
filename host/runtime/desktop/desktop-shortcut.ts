import { BusConnection } from './dbus-connection.ts'
import type { BusValue } from './dbus-values.ts'
import { callPortalOn, newToken } from './desktop-portal.ts'

const MODIFIERS: Record<string, string> = {
  mod: 'CTRL',
  ctrl: 'CTRL',
  alt: 'ALT',
  shift: 'SHIFT',
  meta: 'LOGO',
}
/** Keys that have another name in the portal. */
const KEYS: Record<string, string> = {
  printscreen: 'Print',
  enter: 'Return',
  escape: 'Escape',
  space: 'space',
  arrowup: 'Up',
  arrowdown: 'Down',
  arrowleft: 'Left',
  arrowright: 'Right',
  pageup: 'Page_Up',
  pagedown: 'Page_Down',
}
/** Converts `Mod+Shift+S` to the portal's notation `CTRL+SHIFT+s`. */
export function desktopTrigger(binding: string): string {
  const parts = binding.split('+')
  const key = parts.pop()!
  const name = KEYS[key.toLowerCase()] ?? (key.length === 1 ? key.toLowerCase() : key)
  return [...parts.map(part => MODIFIERS[part.toLowerCase()] ?? part.toUpperCase()), name].join('+')
}

/**
 * Registers a system-wide shortcut through the portal. The desktop asks the person, who may choose another one. Rejects if there
 * is no such portal; returns a function that releases the shortcut.
 */
export async function bindDesktopShortcut(
  id: string,
  description: string,
  binding: string,
  pressed: () => void,
): Promise<() => void> {
  const bus = await BusConnection.open()
  const ask = async (member: string, signature: string, body: BusValue[], options: [string, BusValue][]) => {
    const answer = await callPortalOn(bus, { interface: 'GlobalShortcuts', member, signature, body, options })
    if (!answer) throw new Error('The desktop did not give the key.')
    return answer
  }
  try {
    // Newer desktops identify the application by its desktop entry; older ones lack this method.
    const desktop = { destination: 'org.freedesktop.portal.Desktop', path: '/org/freedesktop/portal/desktop' }
    await bus
      .call({
        ...desktop,
        interface: 'org.freedesktop.host.portal.Registry',
        member: 'Register',
        signature: 'sa{sv}',
        body: ['orvo-links', []],
      })
      .catch(() => {})
    const created = await ask(
      'CreateSession',
      '',
      [],
      [['session_handle_token', { type: 's', value: newToken() }]],
    )
    const session = created.get('session_handle')!
    const about: BusValue = [
      ['description', { type: 's', value: description }],
      ['preferred_trigger', { type: 's', value: desktopTrigger(binding) }],
    ]
    await ask('BindShortcuts', 'oa(sa{sv})s', [session, [[id, about]], ''], [])
    bus.onSignal = ({ body, member }) => {
      if (member === 'Activated' && body[0] === session && body[1] === id) pressed()
    }
    return () => bus.close()
  } catch (error) {
    bus.close()
    throw error
  }
}
