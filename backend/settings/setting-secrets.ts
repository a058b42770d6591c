import type { Automation } from '@shared/automations/records.ts'
import type { Project, SavedDashboard } from '@shared/contract/workspace.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import { listLayoutPanes, listLeafBindings } from '@shared/workspace/layout-tree.ts'
import { namedArguments } from '../hide-secrets.ts'
import type { Documents } from '../storage/documents.ts'
import { listProjects, readPart } from '../workspace/app-data.ts'
import { readSettings } from './settings-service.ts'

type Named = readonly [name: string, value: string | undefined]

/** Returns all environment variables, headers and arguments in these records, each with its name. */
function namedValuesIn(value: unknown): Named[] {
  if (Array.isArray(value)) return value.flatMap(namedValuesIn)
  if (!isPlainRecord(value)) return []
  return Object.entries(value).flatMap(([key, inner]): Named[] => {
    if ((key === 'env' || key === 'headers') && isPlainRecord(inner))
      return Object.entries(inner).map(([name, text]) => [name, String(text)])
    if (key === 'args' && Array.isArray(inner)) return namedArguments(inner.map(String))
    return namedValuesIn(inner)
  })
}

function readJson(text: string): unknown {
  if (!/^\s*[{[]/.test(text)) return undefined
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
/** Returns all texts in a value. The name of each is made of the keys that lead to it. */
function namedTexts(name: string, value: unknown): Named[] {
  if (typeof value === 'string') {
    const inner = readJson(value)
    return inner === undefined ? [[name, value], ...namedInText(value)] : namedTexts(name, inner)
  }
  if (typeof value === 'number') return [[name, String(value)]]
  if (typeof value !== 'object' || value === null) return []
  return Object.entries(value).flatMap(([key, one]) =>
    namedTexts(Array.isArray(value) ? name : `${name} ${key}`, one),
  )
}
/** Returns what has a name in a command: arguments, variables, headers and parts of an address. */
function namedInText(text: string): Named[] {
  const words = (text.match(/(?:[^\s"']|"[^"]*"|'[^']*')+/g) ?? []).map(word => word.replace(/["']/g, ''))
  const headers = words.flatMap((word): Named[] => {
    const [, name, value] = /^([\w-]+): *([^/\s].*)$/s.exec(word) ?? []
    return name ? [[name, value]] : []
  })
  const inAddresses = [...text.matchAll(/[?&]([\w.-]+)=([^&#\s"']+)/g)].map(([, name, value]): Named => [
    name!,
    value,
  ])
  return [...namedArguments(words), ...headers, ...inAddresses]
}
/** Leaves out values that only name a variable, because these aren't secret. */
const isWritten = ([, value = '']: Named) => !/^(?:bearer |basic )?[$%<]|\{\{/i.test(value.trim())

/** Returns values in the settings that may be secrets, judging by their names. */
export function listSettingSecrets(settings: Partial<AppSettings>): Named[] {
  const { agentProfiles, customAgents, enabledRegistryAgents, globalVariables, mcpServers } = settings
  return [
    ...namedValuesIn([mcpServers, customAgents, enabledRegistryAgents, agentProfiles]),
    ...(globalVariables ?? []).flatMap(({ name, value }) => namedTexts(name, value)),
  ]
}

const known = new WeakMap<object, Named[]>()
/** Remembers what was found in a record. That is safe, because stored records are replaced and never changed. */
function remembered<T extends object>(record: T, find: (record: T) => Named[]): Named[] {
  const found = known.get(record) ?? find(record).filter(isWritten)
  known.set(record, found)
  return found
}
export const listGraphSecrets = ({ nodes }: Automation['graph']): Named[] =>
  nodes
    .flatMap(({ data }) => [
      ...Object.values(data).flatMap(value => namedTexts('', value)),
      ...(typeof data.name === 'string' ? namedTexts(data.name, data.value) : []),
    ])
    .filter(isWritten)
const listScriptSecrets = ({ scriptGroups }: Project): Named[] =>
  scriptGroups.flatMap(({ scripts }) =>
    scripts.flatMap(({ command, scriptContent }) => namedInText(scriptContent ?? command)),
  )
/** Returns values in commands that exist only in a saved layout. */
const listLayoutSecrets = ({ root }: Pick<SavedDashboard, 'root'>): Named[] =>
  listLayoutPanes(root)
    .flatMap(listLeafBindings)
    .flatMap(binding =>
      binding.kind === 'customScript' ? [...namedValuesIn(binding), ...namedInText(binding.command)] : [],
    )
/** Returns everything that may be a secret and that agents could read: in settings, scripts, saved layouts and automations. */
export function listStoredSecrets(documents: Documents): Named[] {
  return [
    ...listSettingSecrets(readSettings(documents)),
    ...listProjects(documents).flatMap(project => remembered(project, listScriptSecrets)),
    ...[...readPart(documents, 'dashboards'), ...readPart(documents, 'templates')].flatMap(layout =>
      remembered(layout, listLayoutSecrets),
    ),
    ...readPart(documents, 'automations').flatMap(({ graph }) => remembered(graph, listGraphSecrets)),
  ]
}
