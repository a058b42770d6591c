import type { CommandPayload } from '@shared/contract/index.ts'
import type { JudgedCommand } from '@shared/remote-control/command-rights.ts'
import type { RemoteControlPermission } from '@shared/remote-control/permissions.ts'
import { HIDDEN } from '@shared/secret-words.ts'

export type Needed = readonly RemoteControlPermission[]
/** For each command a function that gives the permissions its payload needs. */
export type Judges<N extends JudgedCommand = JudgedCommand> = {
  [K in N]: (payload: CommandPayload<K>) => Needed | Promise<Needed>
}

/** Refuses records in which secrets are hidden, because saving them would overwrite the secrets. */
export function requireWhole(changed: readonly unknown[]): void {
  if (JSON.stringify(changed).includes(HIDDEN))
    throw new Error(`"${HIDDEN}" stands for a secret that this device wasn't shown. Load the page again.`)
}
