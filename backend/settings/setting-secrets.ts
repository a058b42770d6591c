import type { AppSettings } from '@shared/settings/app-settings.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import { namedArguments } from '../agents/hide-secrets.ts'

type Named = readonly [name: string, value: string | undefined]

/** Every value of an environment, a header or an argument in these records, under its name. */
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
/** What the person has written into the settings and what may be a secret by its name. */
export function listSettingSecrets(settings: Partial<AppSettings>): Named[] {
  const { agentProfiles, customAgents, enabledRegistryAgents, globalVariables, mcpServers } = settings
  return [
    ...namedValuesIn([mcpServers, customAgents, enabledRegistryAgents, agentProfiles]),
    ...(globalVariables ?? []).flatMap(({ name, value }): Named[] =>
      typeof value === 'string' ? [[name, value]] : [],
    ),
  ]
}
