import type { Service } from '../service.ts'

/** What the page asks at its start of features that aren't here yet. */
export function createLaterAnswers(): Service {
  return {
    handlers: {
      set_terminal_interest: () => null,
      list_pane_statuses: () => [],
      list_terminal_pane_states: () => [],
      list_cloudflare_tunnels: () => [],
    },
  }
}
