import type { ToolCallUpdate } from '@agentclientprotocol/sdk'

interface ServerCall {
  title: string
  rawInput: unknown
}
const inLetters = (name: string) => `${name.toLowerCase().replace(/\W/g, '_')}_`

/**
 * Some agents show a server's tool as a command, and don't say which one it is when they ask for it. It gets the name here
 * that others give it, by which the rules for servers and the person know it.
 */
export class ServerCalls {
  private readonly known = new Map<string, ServerCall>()
  private readonly servers: readonly string[]

  constructor(servers: readonly string[]) {
    // The name of one server may begin with another's.
    this.servers = servers.toSorted((a, b) => b.length - a.length)
  }

  private read({ kind, rawInput }: ToolCallUpdate): ServerCall | null {
    const input = (rawInput ?? {}) as Record<string, unknown>
    const { path, server, tool } = input
    if (typeof server === 'string' && typeof tool === 'string')
      return { title: `mcp__${server}__${tool}`, rawInput }
    // Oh My Pi writes the arguments to an address. With any other field it could be a command in disguise.
    const isWritten = kind === 'execute' && Object.keys(input).sort().join() === 'content,path'
    const [, name = ''] = (isWritten && /^xd:\/\/mcp__(\w+)$/.exec(String(path))) || []
    const own = this.servers.find(known => name.startsWith(inLetters(known)))
    return own ? { title: `mcp__${own}__${name.slice(inLetters(own).length)}`, rawInput } : null
  }
  name<Call extends ToolCallUpdate>(call: Call): Call {
    const told = this.read(call)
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
