import type { CommandPayload } from '@shared/contract/index.ts'
import type { JudgedCommand } from '@shared/remote-control/command-rights.ts'
import type { RemoteControlPermission } from '@shared/remote-control/permissions.ts'

export type Needed = readonly RemoteControlPermission[]
/** Which permissions a request needs, by what it asks for. */
export type Judges<N extends JudgedCommand = JudgedCommand> = {
  [K in N]: (payload: CommandPayload<K>) => Needed | Promise<Needed>
}
