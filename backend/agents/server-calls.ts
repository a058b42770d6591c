import type { ToolCallUpdate } from '@agentclientprotocol/sdk'

interface ServerCall {
  title: string
  /** Absent where the agent's own word for it is right. */
  kind?: 'other'
}
const inLetters = (name: string) => name.toLowerCase().replace(/\W/g, '_')

/**
 * Some agents show a server's tool as a command, and don't say which one it is when they ask for it. It gets the name here
 * that others give it, by which the rules for servers and the person know it.
 */
export class ServerCalls {
  private readonly known = new Map<string, ServerCall & { rawInput: unknown }>()
  private readonly servers: readonly string[]

  constructor(servers: readonly string[]) {
    // The name of one server may begin with another's.
    this.servers = servers.toSorted((a, b) => b.length - a.length)
  }

  private read({ kind, rawInput, title }: ToolCallUpdate): ServerCall | null {
    const input = (rawInput ?? {}) as Record<string, unknown>
    const { path, server, tool } = input
    if (typeof server === 'string' && typeof tool === 'string')
      return { title: `mcp__${server}__${tool}`, kind: 'other' }
    // GitHub Copilot. A file may be called so, too: as the kind stays, the rules for files hold for it.
    if (kind !== 'execute') return this.split(title ?? '', name => `${name}-`)
    // Oh My Pi writes the arguments to an address. With any other field it could be a command in disguise.
    const isWritten = Object.keys(input).sort().join() === 'content,path'
    const call = isWritten && this.split(String(path), name => `xd://mcp__${inLetters(name)}_`)
    return call ? { ...call, kind: 'other' } : null
  }
  private split(text: string, before: (server: string) => string): ServerCall | null {
    const server = this.servers.find(known => text.startsWith(before(known)))
    const tool = server && text.slice(before(server).length)
    return tool && /^[\w.-]+$/.test(tool) ? { title: `mcp__${server}__${tool}` } : null
  }
  name<Call extends ToolCallUpdate>(call: Call): Call {
    const told = this.read(call)
    if (told) this.known.set(call.toolCallId, { ...told, rawInput: call.rawInput })
    const { rawInput: _, ...known } = this.known.get(call.toolCallId) ?? { rawInput: null }
    return { ...call, ...known }
  }
  describe<Call extends ToolCallUpdate>(call: Call): Call {
    const rawInput = call.rawInput ?? this.known.get(call.toolCallId)?.rawInput
    return { ...this.name(call), ...(rawInput !== undefined && { rawInput }) }
  }
  forget(): void {
    this.known.clear()
  }
}
