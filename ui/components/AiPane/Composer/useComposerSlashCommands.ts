import type { AvailableCommand } from '@shared/ai/agent-options.ts'
import { composerText } from './composer-document.ts'
import { createSuggestionExtension, type SuggestionRow } from './suggestion-menu.ts'

export interface ComposerCommand {
  name: string
  description: string
  icon: string
  /** Text that replaces the typed command. Without it, the command is deleted. */
  text?: string
  run?: () => unknown
  isAvailable?: boolean
  isActive?: boolean
  heading?: string
}

const isGoal = ({ name }: AvailableCommand) => /^\/?goal$/.test(name)
/** The commands that the agent offers, except /goal, which the application handles itself. */
export const listAgentCommands = (
  own: readonly AvailableCommand[],
  known: readonly AvailableCommand[] | undefined,
): AvailableCommand[] => (own.length ? own : (known ?? [])).filter(command => !isGoal(command))

/** How well a command fits what was typed after the slash; lower is better. Null if it doesn't contain that at all. */
function rank({ label }: SuggestionRow, query: string): number | null {
  const name = label.toLowerCase()
  if (name === query) return 0
  if (name.startsWith(query)) return 1
  return name.includes(query) ? 2 : null
}
/**
 * Lists the commands that fit. Under each heading, the best come first. Enter takes the best of all, because many people type a name
 * from memory and never look at the list.
 */
export function findCommands(rows: readonly SuggestionRow[], typed: string): SuggestionRow[] {
  const query = typed.toLowerCase()
  const ranked = rows
    .map(row => ({ row, rank: rank(row, query) }))
    .filter((found): found is { row: SuggestionRow; rank: number } => found.rank !== null)
    .toSorted((a, b) => a.rank - b.rank)
  const best = ranked.find(({ row }) => !row.disabled)?.row
  const headings = [...new Set(rows.map(({ heading }) => heading))]
  return headings.flatMap(heading =>
    ranked.flatMap(({ row }) =>
      row.heading === heading ? [row === best ? { ...row, isBestMatch: true } : row] : [],
    ),
  )
}

export function useComposerSlashCommands(options: {
  ofAgent: () => readonly AvailableCommand[]
  own?: () => readonly ComposerCommand[]
  submit: () => unknown
}): ReturnType<typeof createSuggestionExtension> {
  const agentRow = ({ description, hint, name }: AvailableCommand): SuggestionRow => ({
    key: `agent:${name}`,
    heading: 'Agent',
    icon: 'i-lucide-slash',
    label: name.replace(/^\//, ''),
    description: [description, hint].filter(Boolean).join(' — '),
    isCode: true,
    pick(editor, range, { byEnter }) {
      const command = `/${name.replace(/^\//, '')}`
      const isWhole = editor.state.doc.textBetween(range.from, range.to) === command
      editor
        .chain()
        .focus()
        .insertContentAt(range, { type: 'text', text: `${command} ` })
        .run()
      // A command that can have arguments waits for them, unless its whole name was typed: then Enter sends it, as in a terminal.
      if ((!hint || (isWhole && byEnter)) && composerText(editor).trim() === command) options.submit()
    },
  })
  const ownRow = (command: ComposerCommand): SuggestionRow => ({
    key: `own:${command.name}`,
    heading: command.heading ?? 'Thread',
    icon: command.icon,
    label: command.name,
    description: command.description,
    disabled: command.isAvailable === false,
    isInForce: command.isActive,
    pick(editor, range) {
      const { run, text } = command
      if (text) editor.chain().focus().insertContentAt(range, { type: 'text', text }).run()
      else editor.chain().focus().deleteRange(range).run()
      run?.()
    },
  })
  return createSuggestionExtension({
    name: 'aiPaneSlashCommands',
    char: '/',
    label: 'Commands',
    rows: typed =>
      findCommands([...options.ofAgent().map(agentRow), ...(options.own?.() ?? []).map(ownRow)], typed),
  })
}
