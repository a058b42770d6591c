import type { GuestPage } from '../runtime/index.ts'

export const REF_ATTRIBUTE = 'data-vl-ref'

/** Runs a function in the page, isolated from the page's own scripts. The function can't use anything from outside. */
export function runInPage<Args extends unknown[], Result>(
  guest: GuestPage,
  act: (...args: Args) => Result,
  ...args: Args
): Promise<Awaited<Result>> {
  const given = args.map(arg => JSON.stringify(arg) ?? 'undefined').join(', ')
  return guest.evaluate(`(${String(act)})(${given})`, { apart: true }) as Promise<Awaited<Result>>
}
