import type { Handlers, Service } from '../service.ts'

/**
 * What the page asks at its start of features that aren't here yet, with an empty answer. An area that comes answers
 * for itself; then its line goes.
 */
const ANSWERS: Record<string, unknown> = {
  // ai, agents
  get_available_agents: { agents: [], registry: { state: 'unavailable' } },
  get_registry_agents: { agents: [], registry: { state: 'unavailable' } },
  get_agent_auth_statuses: {},
  list_ai_thread_summaries: [],
  list_active_ai_prompt_states: [],
  clear_app_ai_prompt_legacy_state: null,
  set_ai_session_interest: null,
  set_ai_event_interest: null,
  // automations
  list_running_automation_executions: [],
  notify_automation_frontend_ready: null,
  // git, onboarding
  get_account_auth_status: { authenticated: false, user: null, requiresReauthentication: false },
  watch_git_worktree: null,
  unwatch_git_worktree: null,
  // library, inbox, mobile, AI usage
  publish_remote_attention: null,
}

export function createLaterAnswers(): Service {
  const handlers = Object.entries(ANSWERS).map(([name, answer]) => [name, () => answer])
  return { handlers: Object.fromEntries(handlers) as Handlers }
}
