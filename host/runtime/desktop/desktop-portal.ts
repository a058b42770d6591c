import { randomBytes } from 'node:crypto'
import { basename, dirname } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { FileFilter } from '@shared/bridge-channels.ts'
import { BusConnection } from './dbus-connection.ts'
import type { BusValue } from './dbus-values.ts'

export interface DialogRequest {
  kind: 'open' | 'folder' | 'save'
  multiple?: boolean
  defaultPath?: string
  filters?: FileFilter[]
}

const CHOSEN = 0
const TITLES = { open: 'Open', folder: 'Choose a folder', save: 'Save' }

/** A path as the portal wants it: bytes with a zero at the end. */
const pathBytes = (path: string) => ({ type: 'ay', value: [...Buffer.from(path), 0] })

function portalOptions({ kind, multiple, defaultPath, filters = [] }: DialogRequest): [string, BusValue][] {
  const options: [string, BusValue][] = []
  if (kind === 'folder') options.push(['directory', { type: 'b', value: 1 }])
  if (multiple) options.push(['multiple', { type: 'b', value: 1 }])
  if (defaultPath) {
    options.push(['current_folder', pathBytes(kind === 'save' ? dirname(defaultPath) : defaultPath)])
    if (kind === 'save') options.push(['current_name', { type: 's', value: basename(defaultPath) }])
  }
  const patterns = filters.map(({ name, extensions }) => [name, extensions.map(one => [0, `*.${one}`])])
  if (patterns.length && kind !== 'folder') options.push(['filters', { type: 'a(sa(us))', value: patterns }])
  return options
}

export interface PortalCall {
  interface: string
  member: string
  /** Of what comes before the options. */
  signature: string
  body: BusValue[]
  options: [string, BusValue][]
}
export const newToken = (): string => `orvo${randomBytes(8).toString('hex')}`
/** What the desktop answers, by its name; null when the person cancelled. Takes over what the connection hears. */
export async function callPortalOn(
  bus: BusConnection,
  request: PortalCall,
): Promise<Map<string, BusValue> | null> {
  const token = newToken()
  const sender = bus.name.slice(1).replaceAll('.', '_')
  const handle = `/org/freedesktop/portal/desktop/request/${sender}/${token}`
  // The answer may come before the call returns, so we listen first.
  const answered = new Promise<BusValue[]>(resolve => {
    bus.onSignal = ({ path, member, body }) => {
      if (path === handle && member === 'Response') resolve(body)
    }
  })
  const call = bus.call({
    destination: 'org.freedesktop.portal.Desktop',
    path: '/org/freedesktop/portal/desktop',
    interface: `org.freedesktop.portal.${request.interface}`,
    member: request.member,
    signature: `${request.signature}a{sv}`,
    body: [...request.body, [['handle_token', { type: 's', value: token }], ...request.options]],
  })
  // A portal that refuses the call never answers.
  const [outcome, results] = await Promise.race([answered, bus.closed, call.then(() => answered)])
  if (outcome !== CHOSEN) return null
  return new Map((results as [string, { value: BusValue }][]).map(([name, { value }]) => [name, value]))
}
/** The same for a single question; undefined where nobody can be asked. */
async function callPortal(request: PortalCall): Promise<Map<string, BusValue> | null | undefined> {
  let bus: BusConnection | undefined
  try {
    bus = await BusConnection.open()
    return await callPortalOn(bus, request)
  } catch {
    return undefined
  } finally {
    bus?.close()
  }
}

/** The dialog of the person's desktop; undefined where the desktop has none to offer. */
export async function askPortal(request: DialogRequest): Promise<string[] | null | undefined> {
  const answer = await callPortal({
    interface: 'FileChooser',
    member: request.kind === 'save' ? 'SaveFile' : 'OpenFile',
    signature: 'ss',
    body: ['', TITLES[request.kind]],
    options: portalOptions(request),
  })
  const uris = answer?.get('uris') as string[] | undefined
  return answer && (uris?.map(uri => fileURLToPath(uri)) ?? null)
}

/** The file with a picture of the screen, or of what the person chooses of it; undefined where the desktop takes none. */
export async function askPortalForScreenshot(isInteractive: boolean): Promise<string | null | undefined> {
  const answer = await callPortal({
    interface: 'Screenshot',
    member: 'Screenshot',
    signature: 's',
    body: [''],
    options: [['interactive', { type: 'b', value: isInteractive ? 1 : 0 }]],
  })
  const uri = answer?.get('uri') as string | undefined
  return answer && (uri ? fileURLToPath(uri) : null)
}
