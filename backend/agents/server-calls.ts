import type { ToolCallUpdate } from '@agentclientprotocol/sdk'

interface ServerCall {
  title: string
  rawInput: unknown
}
function readServerCall({ rawInput }: ToolCallUpdate): ServerCall | null {
  const { server, tool } = (rawInput ?? {}) as { server?: unknown; tool?: unknown }
  if (typeof server !== 'string' || typeof tool !== 'string') return null
  return { title: `mcp__${server}__${tool}`, rawInput }
}

/**
 * Some agents show a server's tool as a command, and don't say which one it is when they ask for it. It gets the name here
 * that others give it, by which the rules for servers and the person know it.
 */
export class ServerCalls {
  private readonly known = new Map<string, ServerCall>()

  name<Call extends ToolCallUpdate>(call: Call): Call {
    const told = readServerCall(call)
    if (told) this.known.set(call.toolCallId, told)
    const known = this.known.get(call.toolCallId)
    return known ? { ...call, kind: 'other', title: known.title } : call
  }
  describe<Call extends ToolCallUpdate>(call: Call): Call {
    const rawInput = call.rawInput ?? this.known.get(call.toolCallId)?.rawInput
    return { ...this.name(call), ...(rawInput !== undefined && { rawInput }) }
  }
  forget(): void {
    this.known.clear()
  }
}
