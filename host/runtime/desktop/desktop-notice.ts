import { BusConnection } from './dbus-connection.ts'

const PATIENCE_MS = 1000

/** Says a sentence where no window of ours can: who starts Orvo from a menu or a link sees no terminal. */
export async function notifyDesktop(text: string): Promise<void> {
  const shown = BusConnection.open().then(bus =>
    bus.call({
      destination: 'org.freedesktop.Notifications',
      path: '/org/freedesktop/Notifications',
      interface: 'org.freedesktop.Notifications',
      member: 'Notify',
      signature: 'susssasa{sv}i',
      body: ['Orvo', 0, '', 'Orvo', text, [], [], -1],
    }),
  )
  const late = new Promise(resolve => setTimeout(resolve, PATIENCE_MS))
  // A desktop without notices has the words in its log.
  await Promise.race([shown, late]).catch(() => {})
}
