import { isValidVariableName } from '@shared/automation-templates.ts'
import type { GlobalVariable } from '@shared/settings/agent-settings.ts'
import { type Fields, textOf } from '@/model/ai/tool-values.ts'
import { cloneGlobalVariables, jsonSafeClone } from '@/settings/values/global-variables.ts'
import type { ClientToolContext, Deed } from '@/store/assistant/client-tool-context.ts'
import { currentSettings, saveSetting, showSettingsTab } from './settings.ts'
import { requireText, settingsTab } from './shared.ts'

interface Source {
  read: () => GlobalVariable[]
  write: (variables: GlobalVariable[]) => unknown
}
/** An editor that stands open, or else the settings. */
function findSource(input: Fields, { appAiPrompt, runner }: ClientToolContext): Source {
  const id = textOf(input.context_id)
  if (!id) {
    showSettingsTab(runner, 'global-variables')
    return {
      read: () => cloneGlobalVariables(currentSettings(runner).globalVariables ?? []),
      write: variables => saveSetting(runner, 'globalVariables', variables),
    }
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

const activityTargets: Deed['activityTargets'] = (input, context) => [
  ...(textOf(input.context_id) ? [{ kind: 'context' as const, contextId: textOf(input.context_id) }] : []),
  ...settingsTab('global-variables')(input, context),
]
export const variableTools = {
  list_global_variables: {
    activityTargets,
    handler: (input, context) => ({ variables: findSource(input, context).read() }),
  },
  get_global_variable: {
    activityTargets,
    handler: (input, context) => ({
      variable: findVariable(findSource(input, context).read(), requireText(input, 'name')),
    }),
  },
  create_global_variable: {
    activityTargets,
    async handler(input, context) {
      const { read, write } = findSource(input, context)
      const variables = read()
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
    async handler(input, context) {
      const { read, write } = findSource(input, context)
      const variables = read()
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
    async handler(input, context) {
      const { read, write } = findSource(input, context)
      const variables = read()
      const deleted = findVariable(variables, requireText(input, 'name'))
      const rest = variables.filter(one => one !== deleted)
      await write(rest)
      return { deleted, variables: rest }
    },
  },
} satisfies Record<string, Deed>
