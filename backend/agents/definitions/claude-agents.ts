import { existsSync, readdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import type { AgentScope } from '@shared/agents/agent-definition.ts'
import { agentHandleFromName, validateAgentHandle } from '@shared/agents/agent-handle.ts'
import { withoutTrust } from '@shared/agents/tool-rules.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { type AgentDefinitions, readDefinition } from './agent-definitions.ts'

interface ClaudeAgent {
  path: string
  scope: AgentScope
  alreadyImported: boolean
}

const holdsAgent = (path: string, scope: AgentScope): boolean => {
  try {
    return readDefinition(path, scope).name !== ''
  } catch {
    // The folder may contain other Markdown files, which are ignored.
    return false
  }
}

/** Finds the agents that the person has made for Claude Code. Only these files may be imported. */
export function detectClaudeAgents(definitions: AgentDefinitions): ClaudeAgent[] {
  const imported = new Set(definitions.list().agents.map(agent => definitions.sourceOf(agent)))
  return definitions.scopes().flatMap(scope => {
    const folder = join(definitions.rootOf(scope) ?? homedir(), '.claude', 'agents')
    let names: string[] = []
    try {
      if (existsSync(folder)) names = readdirSync(folder).filter(name => name.endsWith('.md'))
    } catch {
      // The folder can't be read, so the next one is tried.
    }
    return names
      .map(name => join(folder, name))
      .filter(path => holdsAgent(path, scope))
      .map(path => ({ path, scope, alreadyImported: imported.has(path) }))
  })
}

/** Imports agents from files. If some can't be imported, the others still are, and then an error lists those that failed. */
export function importClaudeAgents(
  definitions: AgentDefinitions,
  paths: readonly string[],
  scope: AgentScope,
): void {
  const found = new Map(detectClaudeAgents(definitions).map(agent => [agent.path, agent]))
  const faults: string[] = []
  for (const path of paths.map(given => resolve(given)))
    try {
      const known = found.get(path)
      if (!known) throw new Error('It is no agent file that was found here.')
      if (!known.alreadyImported) importOne(definitions, path, scope)
    } catch (error) {
      faults.push(`${path}: ${toErrorMessage(error)}`)
    }
  if (faults.length) throw new Error(`Not imported:\n${faults.join('\n')}`)
}

function importOne(definitions: AgentDefinitions, path: string, scope: AgentScope): void {
  const { id: _, path: __, version: ___, ...agent } = readDefinition(path, scope)
  const base = agentHandleFromName(agent.name) || agentHandleFromName(agent.handle) || 'agent'
  const { agents } = definitions.list()
  let handle = base
  for (let n = 2; validateAgentHandle(handle, scope, agents); n++) handle = `${base.slice(0, 28)}-${n}`
  // Leaves out the model, because other agent programs may not know its name.
  delete agent.model
  definitions.save({
    ...agent,
    id: '',
    handle,
    // Removes the rights that the file gives to the agent, because the person hasn't read it yet.
    tools: withoutTrust(agent.tools),
    extraFrontmatter: { ...agent.extraFrontmatter, importedFrom: path },
  })
}
