import type { Documents } from '../storage/documents.ts'
import { readSettings } from '../settings/settings-service.ts'
import { listProjects } from '../workspace/app-data.ts'
import { findProjectAround } from '../workspace/project-around.ts'

/**
 * Returns the account that an agent uses in a folder. That is `before`, if it still exists, then the project's default, and then
 * the agent's own.
 */
export function findAccount(documents: Documents, agentId: string, folder: string, before?: string): string {
  const { agentAccountDefaults = {}, agentProfiles = [] } = readSettings(documents)
  const isThere = (account: string) => account === agentId || agentProfiles.some(({ id }) => id === account)
  if (before && isThere(before)) return before
  if (!Object.values(agentAccountDefaults).some(accounts => accounts[agentId])) return agentId
  const project =
    listProjects(documents).find(({ path }) => path === folder) ?? findProjectAround(documents, folder)
  const chosen = project && agentAccountDefaults[project.id]?.[agentId]
  return chosen && isThere(chosen) ? chosen : agentId
}
