export type MaybePromise<T> = T | Promise<T>

/** Continues synchronously if the value isn't a promise, so that the result of a click is drawn without delay. */
export function thenOrNow<T, R>(
  value: MaybePromise<T>,
  goOn: (value: T) => MaybePromise<R>,
): MaybePromise<R> {
  return value instanceof Promise ? value.then(goOn) : goOn(value)
}
