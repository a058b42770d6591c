import { inject, type InjectionKey, provide } from 'vue'

type DiffVerb =
  | 'NextFile'
  | 'PreviousFile'
  | 'ToggleFileCollapsed'
  | 'ExpandAllFiles'
  | 'CollapseAllFiles'
  // These two exist only for git diffs.
  | 'OpenFileHistory'
  | 'BlameFile'
/** Git diffs and pull request diffs have separate shortcuts. */
type DiffScope = 'gitDiff' | 'pullRequestDiff'
const KEY: InjectionKey<DiffScope> = Symbol('diff-commands')

export const provideDiffCommands = (scope: DiffScope): void => provide(KEY, scope)
/** Returns a function that names the command of a verb, for tooltips. Undefined where its shortcut doesn't work. */
export function useDiffCommands(): (verb: DiffVerb) => string | undefined {
  const scope = inject(KEY, null)
  return verb => scope?.concat(verb)
}
