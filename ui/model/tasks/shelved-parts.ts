/** Tells which sub-tasks of a former plan wait in the backlog now. Empty if there are none. */
export function describeShelved(shelved: readonly number[] = []): string {
  const names = shelved.map(number => `#${number}`).join(', ')
  return names && `Begun under the former plan, and now in the backlog: ${names}`
}
