/*
 * Builds an unsaved agent from the JSON that an assistant wrote. The reply is parsed, then each
 * accepted field is checked and laid over a blank agent, so a field that is absent or rejected
 * keeps its blank default. Only a missing name or missing instructions make the whole reply
 * unusable.
 */
import { agentColors, agentIcons } from '@shared/agents/avatar-choices.ts'
import type { AgentDefinition } from '@shared/agents/agent-definition.ts'
import { agentHandleFromName, validateAgentHandle } from '@shared/agents/agent-handle.ts'
import { trimmedText } from '@shared/value-coercers.ts'
import { isRecord } from '../ai/tool-values.ts'
import { createBlankAgent } from './agent-drafts.ts'
import { agentToolPolicyFromPreset } from './tool-policy.ts'

const PRESETS = ['read-only', 'standard', 'full-access'] as const

/**
 * Strips a Markdown code fence around the whole reply before parsing. Prose before the JSON makes
 * the parse fail, which gives null like any other syntax error.
 */
function parseReply(reply: string): unknown {
  const json = reply
    .trim()
    .replace(/^```(?:json)?\s*/i, '')
    .replace(/\s*```$/, '')
  try {
    return JSON.parse(json)
  } catch {
    return null
  }
}
/**
 * Tries the given handle, then one made from the name, and ends with a fixed one. The validation
 * gets an empty agent list, so a clash with an existing agent isn't noticed here. "Test_Writer" is
 * refused, and the name "Test Writer" then gives "test-writer".
 */
function findHandle(given: unknown, name: string): string {
  const isFree = (handle: string) => !validateAgentHandle(handle, { kind: 'global' }, [])
  const candidates = [typeof given === 'string' ? given : '', agentHandleFromName(name)]
  return candidates.find(isFree) ?? 'new-agent'
}

/**
 * Reads the agent definition in the assistant's answer; null when it contains none. Unknown icons, skills and runtimes are
 * dropped.
 */
export function agentDraftFromJson(
  reply: string,
  skillNames: readonly string[],
  runtimes: readonly string[],
): AgentDefinition | null {
  const given = parseReply(reply)
  if (!isRecord(given)) return null
  const name = trimmedText(given.name)
  const instructions = trimmedText(given.instructions)
  if (!name || !instructions) return null

  const draft = createBlankAgent()
  const avatar = isRecord(given.avatar) ? given.avatar : {}
  // An id with "#" names a profile of a runtime, and only plain runtimes are accepted.
  const runtime = runtimes.find(id => id === given.runtime && !id.includes('#'))
  // Model, effort and speed depend on the runtime, so they are dropped without one. Empty values
  // add no key at all.
  const fields = (['model', 'effort', 'speed'] as const).flatMap(key => {
    const value = runtime && trimmedText(given[key])
    return value ? [[key, value] as const] : []
  })
  const preset = PRESETS.find(known => known === given.toolPreset)
  // The set removes repeats before the filter: "docs", "x", "docs" with only "docs" known leaves
  // one "docs".
  const skills = Array.isArray(given.skills) ? given.skills : []
  return {
    ...draft,
    name,
    instructions,
    handle: findHandle(given.handle, name),
    description: trimmedText(given.description),
    avatar: {
      icon: agentIcons.find(icon => icon === avatar.icon) ?? draft.avatar.icon,
      color: agentColors.find(color => color === avatar.color) ?? draft.avatar.color,
    },
    ...(runtime && { runtime, ...Object.fromEntries(fields) }),
    ...(preset && { tools: agentToolPolicyFromPreset(preset) }),
    skills: [...new Set(skills)].filter((skill): skill is string =>
      skillNames.some(known => known === skill),
    ),
  }
}
