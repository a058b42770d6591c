/*
 * Builds the rows that the suggestion menu shows in a prompt. Both creators take getters instead
 * of values, so the folder, the thread and the command lists are read anew for each query.
 * Mentions come from the store and from a file search in the backend, which makes their function
 * asynchronous, while commands are filtered at once. A row holds its own `pick`, which gets the
 * editor and the typed range and changes the prompt there.
 */
import type { MentionTarget } from '@shared/ai/prompt-records.ts'
import type { AvailableCommand } from '@shared/ai/agent-options.ts'
import type { Editor, Range } from '@tiptap/core'
import { threadDisplayTitle } from '@/model/ai/thread-entries.ts'
import { threadSummaryToHistoryEntry } from '@shared/ai/thread-summary.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import type { Velmora } from '@/store/store-slices.ts'
import type { SuggestionRow } from './suggestion-menu.ts'

const MAX_FILES = 10
const MAX_THREADS = 8

/**
 * Replaces the typed range with the mention and a space in one step, so that writing can go on
 * behind the mention.
 */
function insertMention(editor: Editor, range: Range, target: MentionTarget, label: string): void {
  editor
    .chain()
    .focus()
    .insertContentAt(range, [
      { type: 'mention', attrs: { target, label } },
      { type: 'text', text: ' ' },
    ])
    .run()
}

/** Threads and files that a prompt can name after an "@". */
export function createMentionRows(
  store: Velmora,
  context: () => { cwd: string; threadId: string },
): (query: string) => Promise<SuggestionRow[]> {
  // The key is made from the target, not from the label: two files named index.ts in different
  // folders get different keys.
  const row = (
    heading: string,
    icon: string,
    target: Exclude<MentionTarget, 'orvo'>,
    label: string,
    description?: string,
  ): SuggestionRow => ({
    key: JSON.stringify(target),
    heading,
    icon,
    label,
    description,
    pick: (editor, range) => insertMention(editor, range, target, label),
  })
  function threads(query: string): SuggestionRow[] {
    const { threadId } = context()
    // Leaves out the thread being written in, archived threads and those with a purpose other than
    // "default". The limit comes after the title filter, so threads that don't match take up no
    // places. The store's order is kept.
    return store.aiThreadSummaryList.value
      .filter(({ threadId: id, archived, purpose }) => id !== threadId && !archived && purpose === 'default')
      .map(summary => ({
        id: summary.threadId,
        title: threadDisplayTitle(threadSummaryToHistoryEntry(summary)),
      }))
      .filter(({ title }) => title.toLowerCase().includes(query.toLowerCase()))
      .slice(0, MAX_THREADS)
      .map(({ id, title }) => row('Threads', 'i-lucide-message-square', { thread: id }, title))
  }
  async function files(query: string): Promise<SuggestionRow[]> {
    const { cwd } = context()
    if (!cwd || !hasBackend()) return []
    // Without an answer there is nothing to offer.
    const found = await invokeBackend('search_project_files', { cwd, query, limit: MAX_FILES }).catch(
      () => [],
    )
    return found.map(({ path, basename, dirname }) => ({
      ...row('Files', 'i-lucide-file', { file: path }, basename, dirname),
      isCode: true,
    }))
  }
  // Threads are collected before the file search is awaited, so they show the store as it was when
  // the query came in. A failed search still leaves them in the result.
  return async query => [...threads(query), ...(await files(query))]
}

export interface ComposerCommand {
  name: string
  description: string
  icon: string
  run: () => unknown
}

/** What can be done by a "/": the application's own commands first, then those of the agent. */
export const createCommandRows =
  (own: () => readonly ComposerCommand[], ofAgent: () => readonly AvailableCommand[]) =>
  (query: string): SuggestionRow[] => {
    // Ignores case and matches anywhere in the name: "EA" finds "clear". An empty query fits every
    // command.
    const fits = ({ name }: { name: string }) => name.toLowerCase().includes(query.toLowerCase())
    return [
      ...own()
        .filter(fits)
        .map(({ name, description, icon, run }) => ({
          key: `own:${name}`,
          heading: 'Thread',
          icon,
          label: name,
          description,
          pick(editor: Editor, range: Range) {
            // Only what was typed for the command goes, not the rest of the prompt.
            editor.chain().focus().deleteRange(range).run()
            // Runs after the deletion, so a command that works with the prompt no longer finds its
            // own typed name there.
            run()
          },
        })),
      ...ofAgent()
        .filter(fits)
        .map(({ name, description }) => ({
          key: `agent:${name}`,
          heading: 'Agent',
          icon: 'i-lucide-slash',
          label: `/${name}`,
          description,
          isCode: true,
          // An agent's command is only written into the prompt, with a space for its arguments.
          // Nothing is sent yet.
          pick: (editor: Editor, range: Range) => {
            editor
              .chain()
              .focus()
              .insertContentAt(range, { type: 'text', text: `/${name} ` })
              .run()
          },
        })),
    ]
  }
