import type { ToolCallUpdate } from '@agentclientprotocol/sdk'

interface ServerCall {
  title: string
  /** The real kind of the call. Missing if the agent has reported the right one. */
  kind?: 'other'
}
const inLetters = (name: string) => name.toLowerCase().replace(/\W/g, '_')

/**
 * Recognises calls to tools of MCP servers. Some agents report them as commands, and don't name the tool when they ask for
 * permission. They get the usual name "mcp__server__tool" here, by which the rules and the person know them.
 */
export class ServerCalls {
  private readonly known = new Map<string, ServerCall & { rawInput: unknown }>()
  private readonly servers: readonly string[]

  constructor(servers: readonly string[]) {
    // The longest names come first, because one server's name may begin with another's.
    this.servers = servers.toSorted((a, b) => b.length - a.length)
  }

  private read({ kind, rawInput, title }: ToolCallUpdate): ServerCall | null {
    const input = (rawInput ?? {}) as Record<string, unknown>
    const { path, server, tool } = input
    if (typeof server === 'string' && typeof tool === 'string')
      return { title: `mcp__${server}__${tool}`, kind: 'other' }
    // GitHub Copilot writes "server-tool", and Claude Code asks for permission for "server: tool". A file may have such a name, too,
    // so the kind of the call stays. The rules for files then still apply.
    if (kind !== 'execute')
      return this.split(title ?? '', name => `${name}-`) ?? this.split(title ?? '', name => `${name}: `)
    // Oh My Pi writes the arguments to an address that begins with "xd:". If there is any other field, it could be a real command
    // that only looks like this.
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
