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

/** The dialog of the person's desktop; undefined where the desktop has none to offer. */
export async function askPortal(request: DialogRequest): Promise<string[] | null | undefined> {
  let bus: BusConnection | undefined
  try {
    bus = await BusConnection.open()
    const token = `orvo${randomBytes(8).toString('hex')}`
    const sender = bus.name.slice(1).replaceAll('.', '_')
    const handle = `/org/freedesktop/portal/desktop/request/${sender}/${token}`
    // The answer may come before the call returns, so we listen first.
    const answered = new Promise<BusValue[]>(resolve => {
      bus!.onSignal = ({ path, member, body }) => {
        if (path === handle && member === 'Response') resolve(body)
      }
    })
    const call = bus.call({
      destination: 'org.freedesktop.portal.Desktop',
      path: '/org/freedesktop/portal/desktop',
      interface: 'org.freedesktop.portal.FileChooser',
      member: request.kind === 'save' ? 'SaveFile' : 'OpenFile',
      signature: 'ssa{sv}',
      body: [
        '',
        TITLES[request.kind],
        [['handle_token', { type: 's', value: token }], ...portalOptions(request)],
      ],
    })
    // A portal that refuses the call never answers.
    const [outcome, results] = await Promise.race([answered, bus.closed, call.then(() => answered)])
    if (outcome !== CHOSEN) return null
    const uris = (results as [string, { value: string[] }][]).find(([name]) => name === 'uris')
    return uris?.[1].value.map(uri => fileURLToPath(uri)) ?? null
  } catch {
    return undefined
  } finally {
    bus?.close()
  }
}
