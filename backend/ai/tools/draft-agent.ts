/*
 * Turns an agent's proposal for a custom agent into a checked definition and hands it back without
 * storing it. The raw input is first reduced to a name, a handle and a scope, from which readAgent
 * builds the definition. The checks that follow depend on that scope, since handles and skills are
 * looked up within it. The first failed check throws a message that tells the calling agent what
 * to correct.
 */
import { agentHandleFromName, validateAgentHandle } from '@shared/agents/agent-handle.ts'
import type { AgentScope } from '@shared/agents/agent-definition.ts'
import { agentColors, agentIcons } from '@shared/agents/avatar-choices.ts'
import { trimmedText } from '@shared/value-coercers.ts'
import { type AgentDefinitions, readAgent } from '../../agents/definitions/agent-definitions.ts'
import type { Threads } from '../threads.ts'
import type { AgentTool } from './tool-server.ts'

const TEXT = { type: 'string' }
const TEXTS = { type: 'array', items: TEXT }
const RULE = { enum: ['allow', 'ask', 'off'] }

/** Creates the tool with which agents propose a custom agent. Only the person can save it, with a button below the draft. */
export function createDraftTool(
  threads: Threads,
  definitions: AgentDefinitions,
  listRuntimes: () => string[],
): AgentTool {
  return {
    name: 'draft_agent',
    description:
      'Shows the person the draft of a custom agent, which they can create, change or drop. Nothing is saved by this.',
    properties: {
      name: TEXT,
      handle: { ...TEXT, description: 'Made of the name when left out.' },
      description: { ...TEXT, description: 'What it is for, in a sentence.' },
      instructions: { ...TEXT, description: 'All that it needs to know, and how it shall report.' },
      avatar: {
        type: 'object',
        properties: {
          icon: { enum: agentIcons },
          color: { enum: agentColors },
        },
      },
      tools: {
        type: 'object',
        description: 'No more than it needs. Without this, it reads files and asks for all else.',
        properties: {
          read: RULE,
          edit: RULE,
          execute: RULE,
          web: RULE,
          executeAllow: { ...TEXTS, description: 'Beginnings of commands that it may run without asking.' },
        },
      },
      skills: { ...TEXTS, description: 'Names of skills that are there.' },
      runtime: { ...TEXT, description: 'The agent program; the usual one when left out.' },
      model: TEXT,
      effort: TEXT,
      inProject: { type: 'boolean', description: 'True to save it with the code of this project.' },
      tryTarget: {
        ...TEXT,
        description: 'What to try it on at once, such as "the last commit". The agent is told just this.',
      },
    },
    required: ['name', 'instructions'],
    readOnly: true,
    run(callerId, { handle: wanted, inProject, instructions, tryTarget, ...given }) {
      const { avatar, description, effort, model, runtime, skills, tools } = given
      const name = trimmedText(given.name)
      const handle = trimmedText(wanted).replace(/^@/, '') || agentHandleFromName(name)
      const projectId = inProject === true ? threads.findProjectId(callerId) : undefined
      // Without this check, an agent meant for a project would quietly get the global scope below.
      if (inProject === true && !projectId) throw new Error('This thread belongs to no project.')
      const scope: AgentScope = projectId ? { kind: 'project', projectId } : { kind: 'global' }
      const fields = { name, description, avatar, tools, skills, runtime, model, effort }
      const agent = readAgent(fields, trimmedText(instructions), handle, scope)
      // The instructions are tested as readAgent returns them, because that is what the draft will
      // hold.
      if (!name || !agent.instructions) throw new Error('An agent needs a name and instructions.')
      const wrong = validateAgentHandle(handle, scope, definitions.list().agents)
      if (wrong) throw new Error(wrong)
      // Skills are looked up one at a time, so that the message can name the first one that is
      // missing in this scope.
      const unknown = agent.skills.find(skill => !definitions.skills.findNamed([skill], scope).length)
      if (unknown) throw new Error(`There is no skill "${unknown}".`)
      const runtimes = listRuntimes()
      // A draft without a runtime passes. The list is fetched on each run, so the choices in the
      // message are those of the moment.
      if (agent.runtime && !runtimes.includes(agent.runtime))
        throw new Error(`There is no runtime "${agent.runtime}". Choose from: ${runtimes.join(', ')}.`)
      // The target is left out when blank. The caller's thread and the file path go along, so the
      // draft shows where it came from and where it would be stored.
      return {
        definition: agent,
        ...(trimmedText(tryTarget) && { tryTarget: trimmedText(tryTarget) }),
        callerThreadId: callerId,
        savedIn: definitions.fileOf({ handle, scope }),
      }
    },
  }
}
