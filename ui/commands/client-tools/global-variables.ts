import { isValidVariableName } from '@shared/automation-templates.ts'
import type { GlobalVariable } from '@shared/settings/agent-settings.ts'
import { type Fields, formatToolValue, textOf } from '@/model/ai/tool-values.ts'
import { confirmationDetails, withTechnicalInput } from '@/model/assistant/client-tool.ts'
import { cloneGlobalVariables, jsonSafeClone } from '@/settings/values/global-variables.ts'
import type { ClientToolContext, ToolAction } from '@/store/assistant/client-tool-context.ts'
import { currentSettings, savePersonsEdits, saveSetting, showSettingsTab } from './settings.ts'
import { requireText, settingsTab } from './shared.ts'

interface Source {
  read: () => GlobalVariable[]
  write: (variables: GlobalVariable[]) => unknown
}
/** Returns access to the variables of an open editor if `context_id` names one, otherwise to those in the settings. */
function findSource(input: Fields, { appAiPrompt, runner }: ClientToolContext): Source {
  const id = textOf(input.context_id)
  if (!id)
    return {
      read: () => cloneGlobalVariables(currentSettings(runner).globalVariables ?? []),
      write: variables => saveSetting(runner, 'globalVariables', variables),
    }
  const context = appAiPrompt.resolveContext(id)
  if (!context) throw new Error(`Unknown global-variables context: ${id}.`)
  if (context.kind !== 'globalVariables') throw new Error(`Context ${id} is not a global-variables context.`)
  return {
    read: context.getVariables,
    async write(variables) {
      await context.applyVariables(variables)
      await runner.flushSettingsAutosave({ source: 'appAi' })
    },
  }
}

/** Opens the settings page before a change, so that the person sees what the agent changes. */
function openSource(input: Fields, context: ClientToolContext): Source {
  if (!textOf(input.context_id)) showSettingsTab(context.runner, 'global-variables')
  return findSource(input, context)
}

function findVariable(variables: readonly GlobalVariable[], name: string): GlobalVariable {
  const variable = variables.find(known => known.name === name)
  if (!variable) throw new Error(`Unknown global variable: ${name}. Call list_global_variables first.`)
  return variable
}
function checkNewName(variables: readonly GlobalVariable[], name: string): string {
  if (!isValidVariableName(name)) throw new Error('A name holds only letters, digits and underscores.')
  if (variables.some(known => known.name === name))
    throw new Error(`There is a global variable ${name} already. Use update_global_variable.`)
  return name
}

/**
 * Creates the question before a change. Every change is confirmed, because all terminals get these variables: some name programs
 * that shells, editors and build tools run, and a complete list of those isn't possible.
 */
const asks =
  (verb: 'Create' | 'Change' | 'Delete'): NonNullable<ToolAction['describeConfirmation']> =>
  (input, context) => {
    const name = requireText(input, 'name')
    const newName = textOf(input.new_name)
    if (verb === 'Change' && !newName && !('value' in input)) return null
    const known = findSource(input, context)
      .read()
      .find(variable => variable.name === name)
    return withTechnicalInput(
      {
        title: `${verb} the global variable ${name}?`,
        summary: 'Programs in every terminal and all automations read global variables.',
        details: confirmationDetails(
          known && { label: 'Now', value: formatToolValue(known.value) ?? 'None' },
          'value' in input && { label: 'New value', value: formatToolValue(input.value) ?? 'None' },
          !!newName && { label: 'New name', value: newName },
        ),
        precondition: { value: JSON.stringify(known?.value ?? null) },
      },
      input,
    )
  }
/** Prepares a change. The person's own unsaved edits are saved first, then the variables are read. */
async function openForChange(
  verb: Parameters<typeof asks>[0],
  input: Fields,
  context: ClientToolContext,
): Promise<Source & { variables: GlobalVariable[] }> {
  const source = openSource(input, context)
  await savePersonsEdits(context.runner)
  const question = await asks(verb)(input, context)
  if (question?.precondition?.value !== context.confirmation?.precondition?.value)
    throw new Error('The variable changed meanwhile. Try again, so that the person can be asked.')
  return { ...source, variables: source.read() }
}

const activityTargets: ToolAction['activityTargets'] = (input, context) => [
  ...(textOf(input.context_id) ? [{ kind: 'context' as const, contextId: textOf(input.context_id) }] : []),
  ...settingsTab('global-variables')(input, context),
]
export const variableTools = {
  list_global_variables: {
    activityTargets,
    handler: (input, context) => ({ variables: openSource(input, context).read() }),
  },
  get_global_variable: {
    activityTargets,
    handler: (input, context) => ({
      variable: findVariable(openSource(input, context).read(), requireText(input, 'name')),
    }),
  },
  create_global_variable: {
    activityTargets,
    describeConfirmation: asks('Create'),
    async handler(input, context) {
      const { variables, write } = await openForChange('Create', input, context)
      const name = checkNewName(variables, requireText(input, 'name'))
      const created: GlobalVariable = {
        id: `global-variable-${crypto.randomUUID()}`,
        name,
        description: textOf(input.description),
        value: jsonSafeClone(input.value),
      }
      const next = [...variables, created]
      await write(next)
      return { variables: next }
    },
  },
  update_global_variable: {
    activityTargets,
    describeConfirmation: asks('Change'),
    async handler(input, context) {
      const { variables, write } = await openForChange('Change', input, context)
      const known = findVariable(variables, requireText(input, 'name'))
      const newName = textOf(input.new_name)
      const variable: GlobalVariable = {
        ...known,
        ...(newName && newName !== known.name && { name: checkNewName(variables, newName) }),
        ...(typeof input.description === 'string' && { description: input.description }),
        ...('value' in input && { value: jsonSafeClone(input.value) }),
      }
      await write(variables.map(one => (one === known ? variable : one)))
      return { variable }
    },
  },
  delete_global_variable: {
    activityTargets,
    describeConfirmation: asks('Delete'),
    async handler(input, context) {
      const { variables, write } = await openForChange('Delete', input, context)
      const deleted = findVariable(variables, requireText(input, 'name'))
      const rest = variables.filter(one => one !== deleted)
      await write(rest)
      return { deleted, variables: rest }
    },
  },
} satisfies Record<string, ToolAction>
