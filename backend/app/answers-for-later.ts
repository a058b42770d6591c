import type { Service } from '../service.ts'

/** What the page asks at its start of features that aren't here yet. */
export function createLaterAnswers(): Service {
  return {
    handlers: {
      list_cloudflare_tunnels: () => [],
    },
  }
}
