import type {
  CommandName,
  CommandPayload,
  CommandResult,
  EventName,
  EventPayload,
} from '@shared/contract/index.ts'
import type { Database } from './storage/database.ts'

export type Handler<N extends CommandName> = (
  payload: CommandPayload<N>,
) => CommandResult<N> | Promise<CommandResult<N>>
export type Handlers = { [N in CommandName]?: Handler<N> }

/** What every area of the backend is given. */
export interface Backend {
  /** Folder of this profile's records; only the person can read it. */
  readonly folder: string
  /** Opened when first read. */
  readonly database: Database
  emit<N extends EventName>(event: N, payload: EventPayload<N>): void
}

/** An area of the backend: the commands that it answers. */
export interface Service {
  handlers: Handlers
  /** Stops what still runs; called once before the program ends. */
  close?(): void | Promise<void>
}
