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
import { migrations } from './migrations.ts'
import { repairDatabase } from './storage/repair.ts'

/** How often the backend tries again to write to the database, after the disk was full or write-protected. */
const REOPEN_MS = 2000

/** Handles a command. `from` is the page that has sent it. Undefined if the backend itself has. */
export type Handler<N extends CommandName> = (
  payload: CommandPayload<N>,
  from?: Client,
) => CommandResult<N> | Promise<CommandResult<N>>
export type Handlers = { [N in CommandName]?: Handler<N> }

export type TellPage = <N extends EventName>(event: N, payload: EventPayload<N>) => void

/** Context of every backend service. */
export interface Backend {
  /** Folder with this profile's data. Only the person can read it. */
  readonly folder: string
  /** The database. It is opened when it is first used. Don't keep it in a variable, because a repair replaces it. */
  readonly database: Database
  /** Problems with stored records that the page doesn't know yet. */
  readonly storageNotices: StorageNotice[]
  readonly focused: boolean
  /** Sends an event to all pages. With `to`, only to these. */
  emit: <N extends EventName>(event: N, payload: EventPayload<N>, to?: readonly Client[]) => void
  /** Adds a page, which gets events from now on. Returns a function that removes it. */
  connect(client: Client, tell: TellPage): () => void
  /** Calls the listener whenever a page has disconnected. The desktop window never does. */
  onClientGone(listener: (client: Client) => void): void
  /** Calls the listener for each event that is sent to a page. Returns a function that removes the listener. */
  onEvent<N extends EventName>(event: N, listener: (payload: EventPayload<N>) => void): () => void
  onFocusChange(listener: (focused: boolean) => void): void
}

/** Calls a command of any service from within the backend. Throws if the command fails. */
export type Invoke = <N extends CommandName>(name: N, payload: CommandPayload<N>) => Promise<CommandResult<N>>
/** Answers a command that a page or a phone has sent, so its name and payload may be wrong. A failure is part of the reply. */
export type Ask = (name: string, payload: unknown, from?: Client) => Promise<Reply>

export interface Service {
  handlers: Handlers
  /** Lists what is running in this service, or has run since the start of the program. */
  listActivity?(): ActivityItem[]
  /** Called when the system ends all programs, as at a logout. The host then also ends the backend. */
  noteLogout?(): void
  /** Stops everything that still runs. Called before the backend ends, which may take some seconds. */
  close?(): void | Promise<void>
}

export interface RunningBackend extends Backend {
  /** Repairs the database after damage. Resolves when that is done. */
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
  /** When the backend last tried again to write to the database. A disk that was full may have space by now. */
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
