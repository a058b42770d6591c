import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { startOfNotice } from '@system/notices.ts'
import { BusConnection } from './dbus-connection.ts'

const PATIENCE_MS = 1000

/**
 * Shows a notification before there is a window. Its text would otherwise be invisible if Orvo was started from a menu or link.
 */
export async function notifyDesktop(text: string): Promise<void> {
  const own = startOfNotice(text)
  if (own) {
    const env = { ...process.env, ...own.env }
    // `windowsHide` is left out, because it may hide the message.
    const child = spawn(own.file, own.args, { env, detached: true, stdio: 'ignore' })
    await once(child, 'spawn').catch(() => {})
    return child.unref()
  }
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
  // Without a notification service the text is only in the log.
  await Promise.race([shown, late]).catch(() => {})
}
