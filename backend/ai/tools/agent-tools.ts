import type { AgentCalls } from '../agent-calls.ts'
import type { AgentTool } from './tool-server.ts'

export function createAgentTools(calls: AgentCalls): AgentTool[] {
  return [
    {
      name: 'list_agents',
      description: 'Lists the custom agents that you may call, and what each is for.',
      properties: {},
      run: callerId => ({
        agents: calls.listCallable(callerId).map(({ handle, name, description, calling }) => ({
          handle,
          name,
          description,
          whenToCall: calling.whenToCall,
        })),
      }),
    },
    {
      name: 'call_agent',
      description:
        'Gives a custom agent a task. It works in a thread of its own; its report comes to you as a new message, so end your turn when you need it.',
      properties: {
        handle: { type: 'string' },
        message: { type: 'string', description: 'The whole task: the agent knows nothing of this thread.' },
      },
      required: ['handle', 'message'],
      run: (callerId, { handle, message }) => calls.call(callerId, String(handle), String(message)),
    },
  ]
}
