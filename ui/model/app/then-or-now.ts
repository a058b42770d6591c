export type MaybePromise<T> = T | Promise<T>

/** Goes on at once where it can: what a click does is on screen before the click ends. */
export function thenOrNow<T, R>(
  value: MaybePromise<T>,
  goOn: (value: T) => MaybePromise<R>,
): MaybePromise<R> {
  return value instanceof Promise ? value.then(goOn) : goOn(value)
}
