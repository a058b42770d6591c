import type { UpdateStatus } from '@shared/update-types.ts'
import type { Answer } from './request-handlers.ts'

/** This kind of installation is updated from outside: with its source, or by the system's packages. */
const status: UpdateStatus = {
  state: 'unsupported',
  supported: false,
  version: null,
  percent: null,
  etaMs: null,
  message: 'This copy of Orvo is updated with its source.',
  lastCheckedAt: null,
}

export function registerUpdateHandlers(answer: Answer): void {
  answer('updates:getStatus', () => status)
  answer('updates:check', () => status)
  answer('updates:install', () => {
    throw new Error(status.message!)
  })
}
