import { EventEmitter } from 'node:events'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { StorageNotice } from '@shared/contract/app.ts'
import type {
  CommandName,
  CommandPayload,
  CommandResult,
  EventName,
  EventPayload,
} from '@shared/contract/index.ts'
import { type Database, openDatabase } from './storage/database.ts'
import { migrations } from './storage/migrations.ts'

export type Handler<N extends CommandName> = (
  payload: CommandPayload<N>,
) => CommandResult<N> | Promise<CommandResult<N>>
export type Handlers = { [N in CommandName]?: Handler<N> }

type Emit = <N extends EventName>(event: N, payload: EventPayload<N>) => void

/** What every area of the backend is given. */
export interface Backend {
  /** Folder of this profile's records; only the person can read it. */
  readonly folder: string
  /** Opened when first read. */
  readonly database: Database
  /** What went wrong with stored records, until the page takes it. */
  readonly storageNotices: StorageNotice[]
  /** Whether the person looks at our window. */
  readonly focused: boolean
  emit: Emit
  onFocusChange(listener: (focused: boolean) => void): void
}

/** An area of the backend: the commands that it answers. */
export interface Service {
  handlers: Handlers
  /** Stops what still runs; called once before the program ends. */
  close?(): void | Promise<void>
}

function defaultFolder(): string {
  const base = process.env.XDG_CONFIG_HOME || join(homedir(), '.config')
  return join(base, 'Orvo', 'data')
}

export function openBackend(emit: Emit): Backend & { setFocused(focused: boolean): void; close(): void } {
  const folder = process.env.ORVO_DATA || defaultFolder()
  const focus = new EventEmitter()
  const storageNotices: StorageNotice[] = []
  let database: Database | undefined
  let focused = true
  return {
    folder,
    storageNotices,
    get database() {
      return (database ??= openDatabase(folder, migrations, (message, keptCopy) => {
        storageNotices.push({ message, ...(keptCopy && { keptCopy }) })
        emit('storage-notices:added', null)
      }))
    },
    get focused() {
      return focused
    },
    emit,
    onFocusChange: listener => void focus.on('change', listener),
    setFocused(now) {
      focused = now
      focus.emit('change', now)
    },
    close: () => database?.close(),
  }
}
