import { inject, type InjectionKey, provide } from 'vue'

type DiffVerb =
  | 'NextFile'
  | 'PreviousFile'
  | 'ToggleFileCollapsed'
  | 'ExpandAllFiles'
  | 'CollapseAllFiles'
  // Only in git diffs.
  | 'OpenFileHistory'
  | 'BlameFile'
/** Git diffs and pull request diffs have separate shortcuts. */
type DiffScope = 'gitDiff' | 'pullRequestDiff'
const KEY: InjectionKey<DiffScope> = Symbol('diff-commands')

export const provideDiffCommands = (scope: DiffScope): void => provide(KEY, scope)
/** Maps a verb to the command whose shortcut tooltips show; undefined where no shortcut works. */
export function useDiffCommands(): (verb: DiffVerb) => string | undefined {
  const scope = inject(KEY, null)
  return verb => scope?.concat(verb)
}
