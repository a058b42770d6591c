/*
 * Tool calls are replayed in message order into a map keyed by artifact id, so each artifact ends
 * up listed once with what the latest calls told about it. Calls that return an artifact are
 * parsed by `readArtifact`; the others contribute only the id from their input. The result follows
 * the order in which ids were first added, and an id that is added again after a deletion moves to
 * the end.
 */
import { isRecord, textOf, toolCallArguments, unwrapToolOutput } from '../tool-values.ts'
import type { UiMessage } from '../ui-message.ts'

export interface TurnArtifact {
  id: string
  /** Empty when only the artifact's id is known from the call. */
  type: string
  title: string
  revision: number
}

const RETURN_ARTIFACT = new Set(['artifact_create', 'artifact_update', 'artifact_read', 'artifact_data'])
const ONLY_NAME_ARTIFACT = new Set(['artifact_open', 'artifact_screenshot'])

function readArtifact(output: unknown): TurnArtifact | null {
  const value = unwrapToolOutput(output)
  if (!isRecord(value) || value.deleted === true || !isRecord(value.artifact)) return null
  const { id, revision, title, type } = value.artifact
  if (typeof id !== 'string' || !id || typeof title !== 'string') return null
  return {
    id,
    type: typeof type === 'string' ? type : '',
    title,
    revision: typeof revision === 'number' ? revision : 1,
  }
}

/** The artifacts that the agent created, changed, read or showed in these messages, without deleted ones. */
export function listTurnArtifacts(messages: readonly UiMessage[]): TurnArtifact[] {
  const found = new Map<string, TurnArtifact>()
  for (const { parts } of messages)
    for (const part of parts) {
      if (part.type !== 'dynamic-tool' || part.state !== 'output-available') continue
      // Takes what follows the last `__` or dot, so `server__artifact_read` gives `artifact_read`;
      // single underscores don't split.
      const tool = part.toolName.split(/__|\./).at(-1)!
      if (!tool.startsWith('artifact_')) continue
      const given = textOf(toolCallArguments(part.input).id)
      if (tool === 'artifact_delete') found.delete(given)
      if (!RETURN_ARTIFACT.has(tool) && !ONLY_NAME_ARTIFACT.has(tool)) continue
      const read = RETURN_ARTIFACT.has(tool) ? readArtifact(part.output) : null
      const id = read?.id ?? given
      // Later spreads win: defaults, then what earlier calls told, then this output. Opening a
      // known artifact thus keeps its title and revision, since spreading null adds nothing.
      if (id) found.set(id, { type: '', title: '', revision: 1, ...found.get(id), ...read, id })
    }
  return [...found.values()]
}
