/*
 * Turns what is known about an agent's sign-in into the label, mood and button of a small status
 * chip. The checks run from most to least urgent and the first match wins, so a running check
 * hides an old error, and an error hides an old status.
 */
import type { AgentAuthMethod, AgentAuthStatus } from '@shared/contract/agents.ts'
import type { StatusFaceMood } from '../app/status-moods.ts'

export interface AgentAuthChipState {
  label: string
  mood: StatusFaceMood | null
  action: 'retry' | 'signIn' | 'check' | null
  detail?: string
}

export function agentAuthChipState(auth: {
  status: AgentAuthStatus | null
  methods: readonly AgentAuthMethod[]
  probing: boolean
  error: string | null
  known?: boolean
}): AgentAuthChipState {
  // A caller that leaves out known gets it from status. With status null and no error this ends at
  // "Not checked", while known: true gives "Signs in on first use".
  const { error, methods, probing, status, known = status !== null } = auth
  if (probing) return { label: 'Checking…', mood: 'running', action: null }
  if (error) return { label: "Couldn't check", mood: 'failed', action: 'retry', detail: error }
  if (status && status.kind !== 'none')
    return { label: status.label ? `Ready · ${status.label}` : 'Ready', mood: 'done', action: null }
  // Reached only with kind "none", since other kinds returned above.
  if (status && methods.some(({ kind }) => kind === 'terminal'))
    return { label: 'Needs sign-in', mood: 'waiting', action: 'signIn' }
  if (known) return { label: 'Signs in on first use', mood: null, action: null }
  return { label: 'Not checked', mood: null, action: 'check' }
}
