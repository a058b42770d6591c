import type { CommandPayload } from '@shared/contract/index.ts'
import type { JudgedCommand } from '@shared/remote-control/command-rights.ts'
import type { RemoteControlPermission } from '@shared/remote-control/permissions.ts'
import { HIDDEN } from '@shared/secret-words.ts'

export type Needed = readonly RemoteControlPermission[]
/** Which permissions a request needs, by what it asks for. */
export type Judges<N extends JudgedCommand = JudgedCommand> = {
  [K in N]: (payload: CommandPayload<K>) => Needed | Promise<Needed>
}

/** What a device was shown before it was given a right has gaps, which must not take the place of the secrets. */
export function requireWhole(changed: readonly unknown[]): void {
  if (JSON.stringify(changed).includes(HIDDEN))
    throw new Error(`"${HIDDEN}" stands for a secret that this device wasn't shown. Load the page again.`)
}
