import { BusConnection } from './dbus-connection.ts'

const SERVICE = {
  destination: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.Notifications',
}
const URGENCIES = { low: 0, normal: 1, high: 2 }

export interface DesktopNotification {
  title: string
  body: string
  urgency?: keyof typeof URGENCIES
  icon: string
}
interface Service {
  bus: BusConnection
  readsMarkup: boolean
  /** Click handlers of open notifications by id. */
  clicks: Map<number, () => void>
}
let service: Promise<Service> | null = null

async function findService(): Promise<Service> {
  const bus = await BusConnection.open()
  // If the desktop is restarted, the connection ends, and the next call opens a new one.
  bus.closed.catch(() => (service = null))
  const [abilities] = await bus.call({ ...SERVICE, member: 'GetCapabilities' })
  await bus.call({
    destination: 'org.freedesktop.DBus',
    path: '/org/freedesktop/DBus',
    interface: 'org.freedesktop.DBus',
    member: 'AddMatch',
    signature: 's',
    body: [`type='signal',interface='${SERVICE.interface}',path='${SERVICE.path}'`],
  })
  const clicks: Service['clicks'] = new Map()
  bus.onSignal = ({ member, body: [id] }) => {
    if (member === 'ActionInvoked') clicks.get(id as number)?.()
    if (member !== 'ActionInvoked' && member !== 'NotificationClosed') return
    if (member === 'ActionInvoked' && clicks.has(id as number))
      void bus.call({ ...SERVICE, member: 'CloseNotification', signature: 'u', body: [id!] }).catch(() => {})
    clicks.delete(id as number)
  }
  return { bus, readsMarkup: (abilities as string[]).includes('body-markup'), clicks }
}

/**
 * Shows a notification with Orvo's name and icon, which the browser's own notifications lack. Rejects if there is no notification
 * service.
 */
export async function showDesktopNotification(
  { title, body, urgency = 'normal', icon }: DesktopNotification,
  onClick: () => void,
): Promise<void> {
  service ??= findService()
  const { bus, readsMarkup, clicks } = await service.catch((error: unknown) => {
    service = null
    throw error
  })
  const plain = (text: string) => text.replace(/[&<>]/g, sign => `&#${sign.charCodeAt(0)};`)
  const hints = [
    ['urgency', { type: 'y', value: URGENCIES[urgency] }],
    // The page plays its own sound.
    ['suppress-sound', { type: 'b', value: 1 }],
  ]
  const [id] = await bus.call({
    ...SERVICE,
    member: 'Notify',
    signature: 'susssasa{sv}i',
    body: ['Orvo', 0, icon, title, readsMarkup ? plain(body) : body, ['default', 'Open'], hints, -1],
  })
  clicks.set(id as number, onClick)
}
