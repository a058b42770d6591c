/** The sequences for which a terminal repeats a step: a character, tabs in both directions, lines to insert, delete or scroll. */
const REPEATING = [...'bIZLMST']

interface CountingCore {
  registerCsiHandler: (id: { final: string }, handle: (given: { params: Int32Array }) => boolean) => unknown
}

/**
 * Lets a terminal repeat a step at most once for each of its rows or columns. Any output can ask it to scroll two billion lines,
 * and it would do nothing else for minutes, again at each start that shows this output.
 */
export function limitCounts(terminal: { readonly cols: number; readonly rows: number }): void {
  // The handlers of the public API get a copy of the numbers.
  const { _core } = terminal as unknown as { _core: CountingCore }
  for (const final of REPEATING)
    _core.registerCsiHandler({ final }, ({ params }) => {
      params[0] = Math.min(params[0]!, Math.max(terminal.cols, terminal.rows))
      return false
    })
}
