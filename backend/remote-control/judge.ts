import type { CommandPayload } from '@shared/contract/index.ts'
import type { JudgedCommand } from '@shared/remote-control/command-rights.ts'
import type { RemoteControlPermission } from '@shared/remote-control/permissions.ts'
import { HIDDEN } from '@shared/secret-words.ts'

export type Needed = readonly RemoteControlPermission[]
/**
 * For each command, a function that returns which permissions a device needs for it. That may depend on the command's arguments.
 */
export type Judges<N extends JudgedCommand = JudgedCommand> = {
  [K in N]: (payload: CommandPayload<K>) => Needed | Promise<Needed>
}

/** Throws if secrets are hidden in what a device wants to save, because the real ones would be lost. */
export function requireWhole(changed: readonly unknown[]): void {
  if (JSON.stringify(changed).includes(HIDDEN))
    throw new Error(`"${HIDDEN}" stands for a secret that this device wasn't shown. Load the page again.`)
}
