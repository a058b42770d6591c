/*
 * Reads thread data out of the output of thread tools, which may have any shape. `listedThreads`
 * unwraps the output, finds the record or records in it and passes each one with an id to
 * `readThreadSnapshot`. That function copies known fields whose types fit and leaves the others
 * undefined or at a default, so a malformed field doesn't discard the whole thread.
 */
import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import { isRecord, textOf, toolCallArguments, unwrapToolOutput } from '../tool-values.ts'
import type { ToolPart } from '../ui-message.ts'

/**
 * Everything is optional because a record may hold any part of it. `readThreadSnapshot` doesn't
 * set `id`; `listedThreads` adds it.
 */
export interface ThreadSnapshot {
  id?: string
  title?: string
  project?: { id?: string; name?: string }
  status?: string
  nextStep?: { blocked?: boolean; ask?: string }
  pendingQuestions?: { message?: string | null; questions?: { question?: string }[] }[]
  fileChanges?: AiThreadSummary['fileChanges']
  lastActivity?: string
  mode?: string
  model?: string
}
/**
 * A thread in a list must have an id, so records without one are dropped.
 */
export type ListedThread = ThreadSnapshot & { id: string }

const ownText = (value: unknown) => (typeof value === 'string' ? value : undefined)
/** Every field is checked: agents and older versions may have stored anything. */
export function readThreadSnapshot(value: unknown): ThreadSnapshot {
  // An empty snapshot instead of null lets callers read fields without a check.
  if (!isRecord(value)) return {}
  const { fileChanges, nextStep, pendingQuestions, project } = value
  // `filesChanged` decides whether there are counts at all. Without it as a number, the additions
  // and deletions are ignored too.
  const counts = isRecord(fileChanges) && typeof fileChanges.filesChanged === 'number' ? fileChanges : null
  // A missing count becomes 0: `{ filesChanged: 2 }` gives 2 files, 0 additions and 0 deletions.
  const number = (key: string) => (typeof counts?.[key] === 'number' ? counts[key] : 0)
  return {
    title: ownText(value.title),
    status: ownText(value.status),
    lastActivity: ownText(value.lastActivity),
    mode: ownText(value.mode),
    model: ownText(value.model),
    project: isRecord(project) ? { id: ownText(project.id), name: ownText(project.name) } : undefined,
    nextStep: isRecord(nextStep)
      ? { blocked: nextStep.blocked === true, ask: ownText(nextStep.ask) }
      : undefined,
    pendingQuestions: Array.isArray(pendingQuestions)
      ? pendingQuestions.filter(isRecord).map(({ message, questions }) => ({
          message: ownText(message),
          questions: Array.isArray(questions)
            ? questions.filter(isRecord).map(({ question }) => ({ question: ownText(question) }))
            : [],
        }))
      : undefined,
    fileChanges: counts && {
      filesChanged: number('filesChanged'),
      totalAdditions: number('totalAdditions'),
      totalDeletions: number('totalDeletions'),
    },
  }
}

/** The threads that `list_threads` returned, or the one thread that another tool worked on. */
export function listedThreads(tool: string, { input, output }: ToolPart): ListedThread[] {
  const value = unwrapToolOutput(output)
  if (tool === 'list_threads') {
    // The list may be the output itself or sit under `threads`; another shape gives an empty list.
    const list = Array.isArray(value) ? value : isRecord(value) ? value.threads : null
    const records = Array.isArray(list) ? list.filter(isRecord) : []
    return records.flatMap(record =>
      textOf(record.id) ? [{ ...readThreadSnapshot(record), id: textOf(record.id) }] : [],
    )
  }
  // Without a record as output there is no thread, even if the arguments name one.
  if (!isRecord(value)) return []
  // The order is the precedence: an id in the output wins over the one in the arguments, and
  // `threadId` wins over `id`, which may belong to something else.
  const ids = [value.threadId, value.id, toolCallArguments(input).threadId].map(textOf)
  const id = ids.find(Boolean)
  return id ? [{ ...readThreadSnapshot(value), id }] : []
}
