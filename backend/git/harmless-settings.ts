export type Setting = readonly [key: string, value: string]

/** A yes, a no, a number or a plain word: no command with arguments, no path and no second line. */
const WORD = /^[\w:.=+-]*$/
const YES_OR_NO = /^(true|false|yes|no|on|off|keep|\d*[kmg]?)$/i
/** On Windows, reading a file of another computer would send the person's login there. */
const LOCAL_FILE = /^(?![\\/]{2})/
/**
 * Name of a remote, or an address that git itself can call. For `name::address` and unknown schemes it would start a program, and
 * `//server/folder` is a file of another computer.
 */
const ADDRESS = /^((https?|ssh|git):\/\/|file:\/\/\/(?!\/)|(?!-|[\\/]{2})[^:]*(:(?!:|\/\/).*)?$)/
/** Refspecs of a fetch. They may not write to the person's own branches. */
const REFSPEC = /^[^:]*(:refs\/(remotes|tags|notes|pull)\/.*)?$/
/** Refspecs of a push. They may send only the current branch, under its own name or for a review. */
const PUSHED = /^(HEAD(:refs\/for\/[^:]*)?|current|nothing|simple)$/
const LFS = /^git-lfs (clean|smudge|filter-process)( --skip)?( -- %f)?$/
/** An installed credential helper, or the one of a forge's command line. */
const HELPER =
  /^([\w-]*|cache --timeout[= ]\d+|!((\/usr(\/local)?|\/opt\/homebrew)\/bin\/)?(gh|glab) auth git-credential)$/
/** The installed ssh with one of the person's keys, as people with several accounts set it. */
const SSH =
  /^ssh( -i ?(?!["']?[\\/]{2})([\w.~/:@+-]+|"[\w.~/:@+ -]+"|'[\w.~/:@+ -]+')| -o ?"?IdentitiesOnly[= ]yes"?| -F \/dev\/null)*$/

/**
 * Settings that any repository may bring, with the form of their value where it matters. Because of them, git starts no program,
 * sends no login elsewhere, and writes no other files or branches. Hooks are no danger, because `runGit` runs them only with
 * commands that a person gives, such as a commit. It never starts an editor or a pager.
 */
const HARMLESS: readonly [key: RegExp, value?: RegExp][] = [
  [/^core\.(abbrev|autocrlf|bare|bigfilethreshold|checkstat|commentchar|compression|editor|eol|filemode)$/],
  [/^core\.(hidedotfiles|hookspath|ignorecase|logallrefupdates|longpaths|pager|precomposeunicode)$/],
  [/^core\.(quotepath|repositoryformatversion|safecrlf|sharedrepository|sparsecheckout(cone)?|symlinks)$/],
  [/^core\.(trustctime|whitespace)$/],
  [/^core\.(commitgraph|fscache|fsmonitor|multipackindex|preloadindex|untrackedcache)$/, YES_OR_NO],
  [/^core\.sshcommand$/, SSH],
  [/^(core\.(attributes|excludes)file|blame\.ignorerevsfile|commit\.template)$/, LOCAL_FILE],
  [/^extensions\.(objectformat|refstorage|relativeworktrees|worktreeconfig)$/],
  [/^(author|committer|log|user)\.[^.]*$/],
  [/^(advice|am|branch|checkout|column|commit|commitgraph|feature|fetch|i18n|index)\.[^.]*$/, WORD],
  [/^(merge|pack|rebase|receive|rerere|stash|status|tag|uploadpack|worktree)\.[^.]*$/, WORD],
  [/^(pull\.(ff|rebase)|push\.(autosetupremote|followtags|gpgsign|useforceifincludes))$/, WORD],
  [/^(push\.default|remote\..*\.push)$/, PUSHED],
  [/^(diff|gc)\.[^.]*$/, YES_OR_NO],
  [/^diff\.(algorithm|colormoved(ws)?|guitool|ignoresubmodules|renames|submodule|tool)$/],
  [/^gc\.(pruneexpire|reflogexpire(unreachable)?)$/, /^never$/],
  [/^(diff\..*\.(binary|wordregex|xfuncname)|merge\..*\.name)$/],
  // The usual way to keep one's own version of a file in every merge.
  [/^merge\..*\.driver$/, /^true$/],
  // Git itself calls only commands with a hyphen, such as `remote-https`, that an alias could stand for.
  [/^alias\.\w+$/],
  // Colors, upkeep, and programs that only a person starts.
  [/^(color|difftool|gitflow|gui|maintenance|mergetool|pager)\./],
  [/^(gpg\.format|http\.(lowspeed(limit|time)|postbuffer|version)|init\.defaultbranch|protocol\.version)$/],
  [/^(remote|submodule)\..*\.(push)?url$/, ADDRESS],
  [/^(branch\..*\.(push)?remote|extensions\.partialclone|remote\.pushdefault)$/, ADDRESS],
  [/^remote\..*\.fetch$/, REFSPEC],
  [/^remote\..*\.(followremotehead|partialclonefilter|promisor|prune|prunetags|skipfetchall|tagopt)$/],
  // Editors and forges name their own settings with a hyphen, and git none.
  [/^(branch|remote)\..*\.\w+(-\w+)+$/],
  [/^branch\..*\.(description|merge|rebase)$/],
  [/^submodule\.(.*\.)?(active|alternate\w+|branch|fetchjobs|ignore|recurse|shallow)$/],
  [/^submodule\..*\.update$/, /^(checkout|merge|none|rebase)$/],
  [/^credential\.(.*\.)?helper$/, HELPER],
  [/^credential\.(.*\.)?(provider|usehttppath|username|validate)$/],
  [/^filter\.lfs\.(clean|process|smudge)$/, LFS],
  [/^(filter\.lfs\.required|lfs\.repositoryformatversion|lfs\..*\.(access|locksverify))$/],
]

export const isHarmless = ([key, value]: Setting): boolean =>
  HARMLESS.some(([name, form]) => name.test(key) && (form?.test(value) ?? true))
