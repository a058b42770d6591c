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

/** How long a database that can only be read is left at that. */
const REOPEN_MS = 2000

/** `from` is the page that asks; without it the program itself does. */
export type Handler<N extends CommandName> = (
  payload: CommandPayload<N>,
  from?: Client,
) => CommandResult<N> | Promise<CommandResult<N>>
export type Handlers = { [N in CommandName]?: Handler<N> }

export type TellPage = <N extends EventName>(event: N, payload: EventPayload<N>) => void

/** What every area of the backend is given. */
export interface Backend {
  /** Folder of this profile's records; only the person can read it. */
  readonly folder: string
  /** Opened when first read. Read it anew for each use: a repair replaces it. */
  readonly database: Database
  /** What went wrong with stored records, until the page takes it. */
  readonly storageNotices: StorageNotice[]
  /** Whether the person looks at our window. */
  readonly focused: boolean
  /** Tells every page, or only those of `to`. */
  emit: <N extends EventName>(event: N, payload: EventPayload<N>, to?: readonly Client[]) => void
  /** Tells one more page, until the answer is called. */
  connect(client: Client, tell: TellPage): () => void
  /** Hears of every page that has gone, which the program's own window never does. */
  onClientGone(listener: (client: Client) => void): void
  /** Hears what is told to any page, until the answer is called. */
  onEvent<N extends EventName>(event: N, listener: (payload: EventPayload<N>) => void): () => void
  onFocusChange(listener: (focused: boolean) => void): void
}

/** Answers any command as the program's host would be answered. */
export type Ask = (name: string, payload: unknown, from?: Client) => Promise<Reply>

/** An area of the backend: the commands that it answers. */
export interface Service {
  handlers: Handlers
  /** What runs in this area, or ran since the program started. */
  listActivity?(): ActivityItem[]
  /** Stops what still runs; called once before the program ends, which it does after three seconds at most. */
  close?(): void | Promise<void>
}

/** The backend as the program itself sees it. */
export interface RunningBackend extends Backend {
  /** Settles when the damaged database has been replaced. */
  repair(): Promise<void>
  /** The repair that is under way. */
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
  /** A disk that was full may have room again. */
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
