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

/** A null-terminated path, as the portal expects. */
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
  /** Signature of the arguments before the options. */
  signature: string
  body: BusValue[]
  options: [string, BusValue][]
}
export const newToken = (): string => `orvo${randomBytes(8).toString('hex')}`
/** Calls a portal method and returns the results by name; null if cancelled. Replaces the connection's signal handler. */
export async function callPortalOn(
  bus: BusConnection,
  request: PortalCall,
): Promise<Map<string, BusValue> | null> {
  const token = newToken()
  const sender = bus.name.slice(1).replaceAll('.', '_')
  const handle = `/org/freedesktop/portal/desktop/request/${sender}/${token}`
  // The signal is awaited before the call is made, as it may arrive before the call returns.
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
  // The wait also ends if the call fails, because no response follows then.
  const [outcome, results] = await Promise.race([answered, bus.closed, call.then(() => answered)])
  if (outcome !== CHOSEN) return null
  return new Map((results as [string, { value: BusValue }][]).map(([name, { value }]) => [name, value]))
}
/** Like `callPortalOn`, with a connection of its own; undefined if there is no portal. */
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

/** Opens the desktop's file dialog; undefined if there is none. */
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

/** Path of a screenshot, or of the part that the person selected; undefined if the portal can't take any. */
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
