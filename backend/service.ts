import { EventEmitter } from 'node:events'
import type { Reply } from '@shared/backend-frames.ts'
import type { ActivityItem, StorageNotice } from '@shared/contract/app.ts'
import type {
  CommandName,
  CommandPayload,
  CommandResult,
  EventName,
  EventPayload,
} from '@shared/contract/index.ts'
import { type Client, OWN_WINDOW } from './clients.ts'
import { dataFolder } from './data-folder.ts'
import { type Database, openDatabase, reopenToWrite } from './storage/database.ts'
import { migrations } from './storage/migrations.ts'
import { repairDatabase } from './storage/repair.ts'

/** How often a read-only database is opened again for writing. */
const REOPEN_MS = 2000

/** `from` is the page that sent the command; undefined for the backend itself. */
export type Handler<N extends CommandName> = (
  payload: CommandPayload<N>,
  from?: Client,
) => CommandResult<N> | Promise<CommandResult<N>>
export type Handlers = { [N in CommandName]?: Handler<N> }

export type TellPage = <N extends EventName>(event: N, payload: EventPayload<N>) => void

/** The functions and data that every area of the backend gets. */
export interface Backend {
  /** Folder of this profile's data, which only the person can read. */
  readonly folder: string
  /** Opened on first use. Don't store it, because a repair replaces it. */
  readonly database: Database
  /** Problems with stored records, until the page has read them. */
  readonly storageNotices: StorageNotice[]
  readonly focused: boolean
  /** Sends an event to all pages, or only to those in `to`. */
  emit: <N extends EventName>(event: N, payload: EventPayload<N>, to?: readonly Client[]) => void
  /** Adds a page that receives events. The returned function removes it. */
  connect(client: Client, tell: TellPage): () => void
  /** Calls the listener for every page that disconnects. The program's own window never does. */
  onClientGone(listener: (client: Client) => void): void
  /** Calls the listener for events to any page. The returned function removes it. */
  onEvent<N extends EventName>(event: N, listener: (payload: EventPayload<N>) => void): () => void
  onFocusChange(listener: (focused: boolean) => void): void
}

/** Runs a command as if the host had sent it. */
export type Ask = (name: string, payload: unknown, from?: Client) => Promise<Reply>

export interface Service {
  handlers: Handlers
  /** Work that is running in this area, or ran since the program started. */
  listActivity?(): ActivityItem[]
  /** Stops everything that still runs. Called before the program ends, which takes at most three seconds. */
  close?(): void | Promise<void>
}

export interface RunningBackend extends Backend {
  /** Replaces the damaged database, and resolves when that is done. */
  repair(): Promise<void>
  readonly repairing: Promise<void> | undefined
  setFocused(focused: boolean): void
  pagesBeside(client: Client): Client[]
  close(): void
}

export function openBackend(tellPage: TellPage): RunningBackend {
  const folder = dataFolder()
  const focus = new EventEmitter()
  const events = new EventEmitter()
  const leaving: ((client: Client) => void)[] = []
  const pages = new Map<Client, TellPage>([[OWN_WINDOW, tellPage]])
  focus.setMaxListeners(0)
  events.setMaxListeners(0)
  const emit: Backend['emit'] = (event, payload, to) => {
    for (const [client, tell] of pages) if (!to || to.includes(client)) tell(event, payload)
    events.emit(event, payload)
  }
  const storageNotices: StorageNotice[] = []
  let database: Database | undefined
  let repairing: Promise<void> | undefined
  let focused = true

  function tell(notice: StorageNotice): void {
    storageNotices.push(notice)
    emit('storage-notices:added', null)
  }
  async function repair(): Promise<void> {
    database?.close()
    database = undefined
    const kept = await repairDatabase(folder)
    if (kept)
      tell({
        title: 'Saved data recovered',
        message: 'Some of what Orvo had stored was damaged. What could still be read was kept.',
        keptCopy: kept,
      })
  }
  /** A full disk may have space again. */
  let triedAt = 0
  function openAgain(readOnly: Database): Database {
    if (readOnly.sql.inTransaction || performance.now() - triedAt < REOPEN_MS) return readOnly
    triedAt = performance.now()
    const writable = reopenToWrite(folder, migrations, tell)
    if (writable) readOnly.close()
    return writable ?? readOnly
  }

  return {
    folder,
    storageNotices,
    get database() {
      if (repairing) throw new Error('The stored records are being repaired. Try again in a moment.')
      if (database?.sql.memory) database = openAgain(database)
      return (database ??= openDatabase(folder, migrations, tell))
    },
    get focused() {
      return focused
    },
    emit,
    connect(client, tell) {
      pages.set(client, tell)
      return () => {
        if (pages.delete(client)) for (const listener of leaving) listener(client)
      }
    },
    onClientGone: listener => void leaving.push(listener),
    onEvent(event, listener) {
      events.on(event, listener)
      return () => void events.off(event, listener)
    },
    onFocusChange: listener => void focus.on('change', listener),
    get repairing() {
      return repairing
    },
    repair: () =>
      (repairing ??= repair().finally(() => {
        repairing = undefined
      })),
    setFocused(now) {
      focused = now
      focus.emit('change', now)
    },
    pagesBeside: client => [...pages.keys()].filter(page => page !== client),
    close: () => database?.close(),
  }
}
