/*
 * Connects the store of custom agents to the app's database and settings. The store gets functions
 * instead of values, so each call reads the projects, trust and switched-off agents as they are at
 * that moment.
 */
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { AgentDefinitions } from '../../agents/definitions/agent-definitions.ts'
import { isAnswering } from '../../answering-folders.ts'
import type { Backend } from '../../service.ts'
import { readSettings, storeSettings } from '../../settings/settings-service.ts'
import { listProjects } from '../../workspace/app-data.ts'

const SEEN_AGENT = 'seen-agent'
const AGENT_FILE = 'agent-file'

/** Finds the custom agents of all projects. Stores which of their files the person trusts, and which agents are switched off. */
export function openDefinitions(backend: Backend): AgentDefinitions {
  const settings = () => readSettings(backend.database.documents)
  // Leaves out projects whose folder doesn't answer.
  const listAnswering = () => listProjects(backend.database.documents).filter(({ path }) => isAnswering(path))
  return new AgentDefinitions(listAnswering, {
    // Trust belongs to one version: a version without an entry isn't trusted.
    isTrusted: version => backend.database.documents.get(SEEN_AGENT, version) === true,
    trust: version => backend.database.documents.put(SEEN_AGENT, version, true),
    findFile: id => backend.database.documents.get<string>(AGENT_FILE, id) ?? null,
    noteFile: (id, path) => backend.database.documents.put(AGENT_FILE, id, path),
    listOff: () => settings().disabledAgents ?? [],
    switchOff(id, isOff) {
      const stored = settings() as AppSettings
      // Removes the id first, so it can't be listed twice. With a and b off, switching a off gives
      // b, a; switching it on gives b.
      const others = (stored.disabledAgents ?? []).filter(known => known !== id)
      storeSettings(backend, { ...stored, disabledAgents: isOff ? [...others, id] : others })
    },
  })
}
