/*
 * Lists the tasks of a Deno configuration, after its text was reduced to plain JSON. Tasks without
 * a command of their own are listed too, but without content.
 */
import { quoteWord } from '@system/shells.ts'
import { type ScriptSource } from './script-source.ts'

/** Removes comments and trailing commas from a text, so that it can be read as JSON. */
function plainJson(text: string): string {
  const texts = /("(?:\\.|[^"\\])*")/
  // Strings are matched first and put back whole, so that the slashes in "a//b" don't start a
  // comment.
  const outside = /("(?:\\.|[^"\\])*")|\/\/[^\n]*|\/\*[^]*?\*\//g
  const bare = text.replace(outside, (_, kept?: string) => kept ?? '')
  return bare.replace(
    new RegExp(`${texts.source}|,(\\s*[}\\]])`, 'g'),
    (_, kept?: string, end?: string) => kept ?? end ?? '',
  )
}

export const denoScripts: ScriptSource = {
  type: 'deno',
  files: ['deno.json', 'deno.jsonc'],
  read(text) {
    const { name, tasks } = JSON.parse(plainJson(text)) as { name?: unknown; tasks?: Record<string, unknown> }
    return {
      label: typeof name === 'string' ? name : undefined,
      scripts: Object.entries(tasks ?? {}).map(([task, value]) => {
        const content = typeof value === 'string' ? value : (value as { command?: unknown } | null)?.command
        return {
          name: task,
          command: `deno task ${quoteWord(task)}`,
          ...(typeof content === 'string' && { content }),
        }
      }),
    }
  },
}
