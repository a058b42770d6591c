import type { AgentDefinition, AgentScope } from '@shared/agents/agent-definition.ts'
import type { Skill } from '@shared/contract/agent-tools.ts'
import { fileNameOf } from '@shared/paths.ts'

/** The name of a skill's folder, by which agents refer to it. */
export const skillFolder = ({ dir }: Pick<Skill, 'dir'>): string => fileNameOf(dir)

export function visibleSkills(skills: readonly Skill[], scope: AgentScope): Skill[] {
  return skills.filter(
    ({ source }) =>
      source.kind !== 'project' || (scope.kind === 'project' && source.projectId === scope.projectId),
  )
}
export const namesSkill = (entry: string, skill: Skill): boolean =>
  entry === skillFolder(skill) || entry === skill.skillMdPath

/** Finds the skill that an entry names. A project's skill takes precedence over a global one with the same name. */
function resolveSkill(entry: string, skills: readonly Skill[], scope: AgentScope): Skill | undefined {
  const found = visibleSkills(skills, scope).filter(skill => namesSkill(entry, skill))
  return found.find(({ source }) => source.kind === 'project') ?? found[0]
}
export function agentsUsingSkill(
  skill: Skill,
  skills: readonly Skill[],
  agents: readonly AgentDefinition[],
): AgentDefinition[] {
  return agents.filter(
    ({ scope, skills: entries, source }) =>
      source !== 'builtin' &&
      entries.some(entry => resolveSkill(entry, skills, scope)?.skillMdPath === skill.skillMdPath),
  )
}
export const missingSkills = (
  entries: readonly string[],
  skills: readonly Skill[],
  scope: AgentScope,
): string[] => entries.filter(entry => !resolveSkill(entry, skills, scope))
