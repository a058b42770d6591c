/*
 * Turns each incoming update into none, one or several old ones, and requests for permission into
 * their old form. Tool calls pass through toCall and toOldCall, terminal output through toPrinted,
 * whole messages through toChunks. What an update becomes depends on those before it: the sets and
 * maps remember announced calls, sent messages, content in pieces and terminals without a call. So
 * one instance must see the updates in the order in which they came.
 */
import { type Fields, listOf, toOldCommands, toOldOptions } from './draft-records.ts'
import { readPatch } from './patch-diffs.ts'

const decode = (data: unknown) => (typeof data === 'string' ? Buffer.from(data, 'base64').toString() : '')
const CHUNKS: Record<string, string> = {
  agent_message: 'agent_message_chunk',
  agent_thought: 'agent_thought_chunk',
}

/** Translates updates in the draft of the protocol's next version into those of the current one. */
export class DraftUpdates {
  /**
   * Ids of calls already announced. The first update of a call becomes a tool_call, later ones a
   * tool_call_update.
   */
  private readonly calls = new Set<string>()
  /** Content of tool calls that send it in pieces, as far as it has come. */
  private readonly pieces = new Map<string, Fields[]>()
  private readonly messages = new Set<string>()
  /** For each terminal, the tool call that shows it, and output that came before that call was known. */
  private readonly terminals = new Map<string, { toolCallId?: string; waiting: Fields[] }>()

  toOldRequest(method: string, params: Fields): Fields {
    if (method !== 'session/request_permission') return params
    const { description, options, sessionId, subject, title } = params
    const { toolCall } = (subject ?? {}) as { toolCall?: Fields }
    // Without a tool call, one is made up from the request itself: the title "Run" gives the id
    // "ask-Run".
    const asked = toolCall
      ? this.toOldCall(toolCall)
      : { toolCallId: `ask-${String(title)}`, rawInput: description }
    return { sessionId, options, toolCall: { ...asked, title: asked.title ?? title } }
  }

  toOld(sessionId: string, update: Fields): Fields[] {
    return this.translate(update).map(old => ({ sessionId, update: old }))
  }
  private translate(update: Fields): Fields[] {
    const { sessionUpdate: kind } = update
    switch (kind) {
      case 'agent_message_chunk':
      case 'agent_thought_chunk':
        this.messages.add(String(update.messageId))
        return [update]
      case 'agent_message':
      case 'agent_thought':
        return this.toChunks(update)
      case 'tool_call_update':
        return this.toCall(update)
      case 'tool_call_content_chunk': {
        const id = String(update.toolCallId)
        // The old update replaces a call's content, so each piece is sent with all before it:
        // pieces a and b go out as [a], then [a, b]. Through toCall, toOldCall stores the longer
        // list.
        const content = [...(this.pieces.get(id) ?? []), update.content as Fields]
        return this.toCall({ toolCallId: update.toolCallId, content })
      }
      case 'terminal_update':
      case 'terminal_output_chunk':
        return this.toPrinted(update)
      case 'plan_update': {
        const { entries, type } = update.plan as Fields
        return type === 'items' ? [{ sessionUpdate: 'plan', entries }] : []
      }
      case 'config_option_update':
        return [{ ...update, configOptions: toOldOptions(update.configOptions) }]
      case 'available_commands_update':
        return [{ ...update, availableCommands: toOldCommands(update.availableCommands) }]
      case 'user_message':
        return []
      default:
        return [update]
    }
  }
  /** Translates a complete message. If it was streamed before, there is nothing left to send. */
  private toChunks({ content, messageId, sessionUpdate }: Fields): Fields[] {
    const blocks = listOf(content)
    // An empty message leaves before its id is noted, so a later one with content is still sent.
    if (!blocks.length || this.messages.has(String(messageId))) return []
    this.messages.add(String(messageId))
    return blocks.map(block => ({
      sessionUpdate: CHUNKS[String(sessionUpdate)],
      messageId,
      content: block,
    }))
  }

  private toOldCall(call: Fields): Fields {
    // Drops fields set to null, so that they don't replace defaults such as the status 'pending'
    // in toCall.
    const told = Object.fromEntries(Object.entries(call).filter(([, value]) => value !== null))
    if (!Array.isArray(call.content)) return told
    const content = listOf(call.content)
    // Kept as it came, with patches and terminals, because later pieces are added to it and the
    // whole is translated again.
    this.pieces.set(String(call.toolCallId), content)
    return {
      ...told,
      content: content.flatMap(item => {
        // A patch becomes one diff for each hunk. Terminals are left out here, and toCall links
        // them to the call.
        if (item.type === 'diff' && 'changes' in item) return readPatch(item)
        return item.type === 'terminal' ? [] : [item]
      }),
    }
  }
  private toCall(update: Fields): Fields[] {
    const toolCallId = String(update.toolCallId)
    const isNew = !this.calls.has(toolCallId)
    this.calls.add(toolCallId)
    const call = this.toOldCall(update)
    // The order of the fields matters: a status in the call replaces 'pending', while
    // sessionUpdate stands after the call and replaces the draft's kind.
    const old = isNew
      ? { status: 'pending', ...call, sessionUpdate: 'tool_call', title: call.title ?? call.name ?? 'Tool' }
      : { ...call, sessionUpdate: 'tool_call_update' }
    const printed = listOf(update.content).flatMap(({ terminalId, type }) => {
      if (type !== 'terminal') return []
      const terminal = this.terminals.get(String(terminalId))
      // The waiting list starts empty again, since its output goes out now and the same terminal
      // may come again with the next piece.
      this.terminals.set(String(terminalId), { toolCallId, waiting: [] })
      return (terminal?.waiting ?? []).map(_meta => ({
        sessionUpdate: 'tool_call_update',
        toolCallId,
        _meta,
      }))
    })
    return [old, ...printed]
  }
  private toPrinted({ data, exitStatus, output, terminalId }: Fields): Fields[] {
    const exit = exitStatus as { exitCode?: number; signal?: string } | undefined
    const _meta = {
      ...(data !== undefined && { terminal_output_delta: { data: decode(data) } }),
      ...(output ? { terminal_output: { data: decode((output as Fields).data) } } : {}),
      ...(exit && { terminal_exit: { exit_code: exit.exitCode, signal: exit.signal } }),
    }
    if (!Object.keys(_meta).length) return []
    const terminal = this.terminals.get(String(terminalId)) ?? { waiting: [] }
    this.terminals.set(String(terminalId), terminal)
    const { toolCallId } = terminal
    if (toolCallId) return [{ sessionUpdate: 'tool_call_update', toolCallId, _meta }]
    // No call shows this terminal yet. The push changes the object stored above, where toCall
    // finds it.
    terminal.waiting.push(_meta)
    return []
  }
}
