import type { ToolCallUpdate } from '@agentclientprotocol/sdk'
import { type RuntimeTool, type TakenTool, toolOfKind } from './definitions/tool-rules.ts'

const DEEDS: Record<RuntimeTool, string> = {
  read: 'read a file',
  edit: 'changed a file',
  execute: 'ran a command',
  web: 'went to the web',
}

/** Notices when an agent has used a tool that is forbidden to it. That can happen, because some agents use tools without asking. */
export class ForbiddenTools {
  /** Calls of forbidden tools, by id. Remembered, because agents name the kind of a call only once. */
  private readonly calls = new Map<string, RuntimeTool>()
  private readonly asked = new Set<string>()

  constructor(private readonly off: readonly TakenTool[]) {}

  /** Notes that the agent asks for permission. Such a call was refused, even if the agent reports it as completed. */
  noteQuestion(toolCallId: string): void {
    this.asked.add(toolCallId)
  }
  /** Returns what the agent has done, or undefined if that isn't forbidden. */
  findDeed({ kind, status, toolCallId }: ToolCallUpdate): string | undefined {
    const tool = toolOfKind(kind) ?? this.calls.get(toolCallId)
    if (!tool || !this.off.includes(tool) || this.asked.has(toolCallId)) return undefined
    this.calls.set(toolCallId, tool)
    return status === 'completed' ? DEEDS[tool] : undefined
  }
}
