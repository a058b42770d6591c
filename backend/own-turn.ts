import { setImmediate as breathe } from 'node:timers/promises'

let lastTurn: Promise<unknown> = Promise.resolve()
/** To start a program holds up everybody else: of several that start at once, each waits until others had their say. */
export const ownTurn = () => (lastTurn = lastTurn.then(() => breathe()))
