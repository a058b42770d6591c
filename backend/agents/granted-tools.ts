import type { PermissionOption, ToolCallUpdate } from '@agentclientprotocol/sdk'
import { findToolOfServer } from './own-server.ts'

/** Orvo's own tools that the person has allowed to an agent: always, or once until the agent makes that call. */
export class GrantedTools {
  private granted: { tool: string; always: boolean }[] = []

  constructor(
    /** Name of the MCP server with Orvo's own tools. */
    private readonly server: string | undefined,
  ) {}

  note({ kind, title }: ToolCallUpdate, chosen: PermissionOption): void {
    // For a command, the title is the command itself and may contain any text, so it never counts.
    if (!this.server || kind === 'execute') return
    const call = { toolKind: kind ?? 'other', toolTitle: title ?? '' }
    const tool = findToolOfServer(this.server, call)
    if (tool) this.granted.push({ tool, always: chosen.kind === 'allow_always' })
  }
  /** Tells if the agent may make a call now. This uses up a permission that was given for one call. */
  take(tool: string): boolean {
    const known = this.granted.find(one => one.tool === tool)
    if (known && !known.always) this.granted = this.granted.filter(one => one !== known)
    return known !== undefined
  }
  endTurn(): void {
    this.granted = this.granted.filter(({ always }) => always)
  }
}
