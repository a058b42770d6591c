import { setImmediate as breathe } from 'node:timers/promises'

let lastTurn: Promise<unknown> = Promise.resolve()
/** Waits until a program may be started. Each start blocks this process, so other work gets time between two of them. */
export const ownTurn = () => (lastTurn = lastTurn.then(() => breathe()))
