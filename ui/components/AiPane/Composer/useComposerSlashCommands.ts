import type { AvailableCommand } from '@shared/ai/agent-options.ts'
import { composerText } from './composer-document.ts'
import { createSuggestionExtension, type SuggestionRow } from './suggestion-menu.ts'

/** What the application itself does after a "/". */
export interface ComposerCommand {
  name: string
  description: string
  icon: string
  /** What is written in place of the command; without it the command goes and something happens. */
  text?: string
  run?: () => unknown
  isAvailable?: boolean
  /** What it switches to is in force. */
  isActive?: boolean
  heading?: string
}

const isGoal = ({ name }: AvailableCommand) => /^\/?goal$/.test(name)
/** What the agent of a thread can be told by a "/". Goals are the application's own. */
export const listAgentCommands = (
  own: readonly AvailableCommand[],
  known: readonly AvailableCommand[] | undefined,
): AvailableCommand[] => (own.length ? own : (known ?? [])).filter(command => !isGoal(command))

/** Offers commands after a "/": those of the agent, then those of the application. */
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
      // Only what was typed for the command goes, not the rest of the prompt.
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
