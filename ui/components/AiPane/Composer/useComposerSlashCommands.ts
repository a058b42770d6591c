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
    pick(editor, range) {
      const command = `/${name.replace(/^\//, '')}`
      editor
        .chain()
        .focus()
        .insertContentAt(range, { type: 'text', text: `${command} ` })
        .run()
      if (!hint && composerText(editor).trim() === command) options.submit()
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
    rows(text) {
      const query = text.toLowerCase()
      const rows = [...options.ofAgent().map(agentRow), ...(options.own?.() ?? []).map(ownRow)]
      return rows.filter(({ label }) => label.toLowerCase().includes(query))
    },
  })
}
