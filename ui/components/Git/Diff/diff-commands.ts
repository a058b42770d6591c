import { inject, type InjectionKey, provide } from 'vue'

type DiffVerb =
  | 'NextFile'
  | 'PreviousFile'
  | 'ToggleFileCollapsed'
  | 'ExpandAllFiles'
  | 'CollapseAllFiles'
  // Only git's have these.
  | 'OpenFileHistory'
  | 'BlameFile'
/** Diffs of git and those of pull requests have keys of their own. */
type DiffScope = 'gitDiff' | 'pullRequestDiff'
const KEY: InjectionKey<DiffScope> = Symbol('diff-commands')

export const provideDiffCommands = (scope: DiffScope): void => provide(KEY, scope)
/** The commands whose keys a diff and the list of its files teach; none where no key reaches them. */
export function useDiffCommands(): (verb: DiffVerb) => string | undefined {
  const scope = inject(KEY, null)
  return verb => scope?.concat(verb)
}
