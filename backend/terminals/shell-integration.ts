import { randomBytes, randomUUID } from 'node:crypto'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { findProgram } from '@system/programs.ts'
import { findOwnShell, READ_BASH_FILES, terminalArguments } from '@system/shells.ts'
import { isWriteRefusal } from '../storage/explain-failure.ts'

// The person's shell (bash, zsh or fish) is started with start-up files of Orvo. These first read the person's own, which stay
// unchanged. Then they make the shell print invisible marks (escape sequence OSC 633), by which Orvo finds its commands:
//   A, B  before and behind the text of the prompt
//   E     the command line; "e" if the shell's history may not have kept it, so that this may be the previous line
//   H     the last line of bash's history as it is, followed by E or e
//   C, D  before and behind the command's output, D with the exit code
//   P     the prompt is ready, with the shell's name, the current folder, and the processes of background and stopped jobs
//   L     the line that is being edited, in reply to a key that only Orvo types
//   M     completions, in reply to another such key
// D comes before all other prompt hooks, P after them. Each process that a hook starts delays the prompt or the command, so
// there are as few as possible.
//
// Marks contain a random key, because any program could print text that looks like a mark. The shell reads the key from a
// file, which it empties, and doesn't export it to programs. Tracing is off in Orvo's functions, because a trace with the key
// may go to a log. Their calls are kept out of a trace as well, by "2>/dev/null".
//
// The composer (the app's own command field) empties the shell's line with Ctrl+E and Ctrl+U, so both keys are bound in each
// keymap. In vi's command mode they would otherwise keep the old line, and run it with the new one. zsh deletes only one of
// several lines, so another key is sent first (see `KEYS_BEFORE_EMPTYING`).
//
// Completions come from a hidden shell (see `shell-completion.ts`). It reads the folder and the line from a file, because
// typed text would go through the person's own key bindings.
//
// People often reload their settings by replacing the shell with a new one. That one starts without Orvo's arguments.
// So before such a line, a key is sent that makes the old shell export variables, by which the new one finds Orvo's files (see
// `prepareSuccessor`). fish refuses to be replaced while jobs are stopped, so it resets these variables at its next prompt.
//
// The person's start-up file for bash may end with `exec fish`. There, an alias for `exec` passes on such variables (see `LEND`).
//
// In fish, a command that is stopped by Ctrl+Z or started with "&" doesn't set `$status`. The old value is recognised by its
// unchanged `$status_generation`.

const ESCAPE = `__orvo_escape() { __orvo_text="\${1//\\\\/\\\\\\\\}"; __orvo_text="\${__orvo_text//;/\\\\x3b}"; __orvo_text="\${__orvo_text//$'\\n'/\\\\x0a}"; __orvo_text="\${__orvo_text//$'\\e'/\\\\x1b}"; __orvo_text="\${__orvo_text//$'\\a'/\\\\x07}"; }`

/**
 * Variables by which a fish that replaces bash finds Orvo's files. bash puts them before each `exec` that it reads in the person's
 * start-up files. Those within functions may run later: by then, `__orvo_own` and `__orvo_lent` are unset, and no file is found.
 */
const LEND =
  'ORVO_DATA_DIRS=$XDG_DATA_DIRS XDG_DATA_DIRS=$__orvo_own${XDG_DATA_DIRS:-/usr/local/share:/usr/share} ORVO_FISH=${__orvo_own%:}/marks.fish ORVO_KEY=$__orvo_lent ORVO_AGAIN=${__orvo_ran:-0}'

const BASH = `{ IFS= read -r __orvo_key < "$ORVO_KEY"; } 2>/dev/null
__orvo_keys=\${ORVO_KEY%.*} __orvo_ran=$ORVO_AGAIN __orvo_lent=$ORVO_KEY
unset ORVO_KEY ORVO_AGAIN; export -n __orvo_key __orvo_keys __orvo_ran __orvo_lent
if [ -n "$__orvo_ran" ]; then
  unset POSIXLY_CORRECT ENV; shopt -u inherit_errexit
  [ "$HISTFILE" = ~/.sh_history ] && HISTFILE=~/.bash_history
  shopt -q login_shell && ORVO_LOGIN=1
fi
__orvo_own=\${__orvo_keys%/*/*}:
alias exec='${LEND} exec'
${READ_BASH_FILES}
{ unalias exec; : >| "$__orvo_lent"; } 2>/dev/null
unset __orvo_own __orvo_lent
${ESCAPE}
__orvo_mark() { builtin printf '\\e]633;%s%s\\a' "$__orvo_key" "$1"; }
__orvo_renew() { while IFS= read -r __orvo_text; do export "$__orvo_text"; done < "$__orvo_keys"; }
__orvo_end() {
  [ -n "$__orvo_ran" ] && __orvo_mark "D;$1;OrvoTime=\${EPOCHREALTIME/[.,]/}"
  __orvo_ran=
}
__orvo_first() {
  { local code=$? -; set +x; } 2>/dev/null
  __orvo_end $code
  return $code
}
__orvo_last() {
  { local code=$? -; set +x; } 2>/dev/null
  __orvo_end $code
  case "$PROMPT_COMMAND" in *__orvo_first*) ;; *) PROMPT_COMMAND="{ __orvo_first; } 2>/dev/null\${PROMPT_COMMAND:+; $PROMPT_COMMAND}" ;; esac
  case "$PS0" in *__orvo_before*) ;; *) PS0=$__orvo_ps0$PS0 ;; esac
  __orvo_line=$HISTCMD
  __orvo_escape "$PWD"
  builtin printf '\\e]633;%sP;OrvoShell=bash;OrvoCwd=%s;OrvoJobs=' "$__orvo_key" "$__orvo_text"
  builtin jobs -p
  builtin printf '\\a'
  case "$PS1" in *633\\;A*) ;; *) PS1='\\[\\e]633;A\\a\\]'"$PS1"'\\[\\e]633;B\\a\\]' ;; esac
  return $code
}
__orvo_before() {
  { local letter=E -; set +x; } 2>/dev/null
  [ "$HISTCMD" = "$__orvo_line" ] && letter=e
  builtin printf '\\e]633;%sH%s' "$__orvo_key" "$letter"
  HISTTIMEFORMAT= builtin history 1
  builtin printf '%s\\a' "$__orvo_key"
  __orvo_escape "$PWD"
  __orvo_mark "C;OrvoTime=\${EPOCHREALTIME/[.,]/};OrvoCwd=$__orvo_text"
}
__orvo_tell() {
  { local -; set +x; } 2>/dev/null
  __orvo_escape "$READLINE_LINE"
  __orvo_mark "L;$__orvo_text"
}
__orvo_complete() {
  { local -; set +x; } 2>/dev/null
  { IFS= read -r __orvo_text; IFS= read -r COMP_LINE; } < "$__orvo_keys"
  : >| "$__orvo_keys"
  builtin cd -- "$__orvo_text" >/dev/null
  read -ra COMP_WORDS <<< "$COMP_LINE"
  [[ "$COMP_LINE" == *' ' ]] && COMP_WORDS+=('')
  COMP_CWORD=$((\${#COMP_WORDS[@]} - 1)) COMP_POINT=\${#COMP_LINE} COMP_KEY=9 COMP_TYPE=37 COMPREPLY=() __orvo_files=
  set -- "\${COMP_WORDS[0]}" "\${COMP_WORDS[COMP_CWORD]}" "\${COMP_WORDS[COMP_CWORD-1]}"
  compopt() { [[ "$*" != *filenames* ]] || __orvo_files=1; }
  for __orvo_text in 1 2; do
    __orvo_text=$(complete -p -- "\${1##*/}" || complete -p -D)
    [ "$COMP_CWORD" = 0 ] && __orvo_text='complete -A alias -A function -A builtin -'
    [[ "$__orvo_text" =~ \\ -F\\ ([^ ]+) ]] || break
    "\${BASH_REMATCH[1]}" "$@" </dev/null
    # With 124, the function has only loaded the completion of this command and must be called again.
    [ $? = 124 ] || break
  done &>/dev/null
  # Without a function, __orvo_text holds options that compgen takes, too, and then the command's name.
  if [[ "$__orvo_text" != *' -F '* ]]; then
    __orvo_text=\${__orvo_text#complete}
    mapfile -t COMPREPLY < <(eval "compgen \${__orvo_text% *}"' -- "$2"' 2>/dev/null)
  fi
  __orvo_escape "$(for __orvo_text in "\${COMPREPLY[@]:0:200}"; do
    [ -n "$__orvo_files" ] && [ -d "$__orvo_text" ] && __orvo_text+=/
    builtin printf '%s\\n' "$__orvo_text"
  done)"
  __orvo_mark "M;$__orvo_text"
}
__orvo_ps0='\${__orvo_ran:0:$((__orvo_ran=1,0))}$({ __orvo_before; } 2>/dev/null)'
__orvo_text="\${BASH_VERSINFO[0]}\${BASH_VERSINFO[1]}"
if [ "$__orvo_text" -ge 51 ]; then
  # Reading .bashrc again may replace the first element only. Then __orvo_last adds __orvo_first again.
  PROMPT_COMMAND=("{ __orvo_first; } 2>/dev/null\${PROMPT_COMMAND:+; \${PROMPT_COMMAND%;}}" "\${PROMPT_COMMAND[@]:1}" "{ __orvo_last; } 2>/dev/null")
elif [ "$__orvo_text" -ge 44 ]; then
  PROMPT_COMMAND="{ __orvo_first; } 2>/dev/null\${PROMPT_COMMAND:+; \${PROMPT_COMMAND%;}}; { __orvo_last; } 2>/dev/null"
fi
[ "$__orvo_text" -ge 44 ] && PS0="$__orvo_ps0\${PS0-}"
bind -m vi-insert '"\\C-e\\C-u": kill-whole-line' 2>/dev/null
bind -m vi-command '"\\C-e\\C-u": "ddi"' 2>/dev/null
for __orvo_text in emacs vi-insert vi-command; do
  bind -m "$__orvo_text" -x '"\\e[633~": { __orvo_renew; } 2>/dev/null' 2>/dev/null
  bind -m "$__orvo_text" -x '"\\e[635~": { __orvo_tell; } 2>/dev/null' 2>/dev/null
  bind -m "$__orvo_text" -x '"\\e[636~": __orvo_complete' 2>/dev/null
done
:
`

const ZSH_ENV = `{ IFS= read -r __orvo_key < "$ORVO_KEY"; : >| "$ORVO_KEY" } 2>/dev/null
__orvo_keys=\${ORVO_KEY%.*} __orvo_ran=$ORVO_AGAIN
unset ORVO_KEY ORVO_AGAIN; typeset -gH +x __orvo_key __orvo_keys __orvo_ran
if [[ -f "$ORVO_ZDOTDIR/.zshenv" ]]; then
  __orvo_ours=$ZDOTDIR; ZDOTDIR=$ORVO_ZDOTDIR
  . "$ZDOTDIR/.zshenv"
  ORVO_ZDOTDIR=$ZDOTDIR; ZDOTDIR=$__orvo_ours; unset __orvo_ours
fi
`
const ZSH_PROFILE = `if [[ -f "$ORVO_ZDOTDIR/.zprofile" ]]; then
  __orvo_ours=$ZDOTDIR; ZDOTDIR=$ORVO_ZDOTDIR
  . "$ZDOTDIR/.zprofile"
  ORVO_ZDOTDIR=$ZDOTDIR; ZDOTDIR=$__orvo_ours; unset __orvo_ours
fi
`
// On macOS, /etc/zshrc sets HISTFILE to a file in ZDOTDIR. Up to this point, that is Orvo's own folder, so the path is corrected.
// `interactive_comments` makes zsh skip comments, as the composer shows them. Otherwise "rm -r dist # and src" would delete `src`.
// The person's own file can still unset it.
const ZSH_RC = `[[ "$HISTFILE" == "$ZDOTDIR"/* ]] && HISTFILE="$ORVO_ZDOTDIR/\${HISTFILE##*/}"
setopt interactive_comments
ZDOTDIR=$ORVO_ZDOTDIR; unset ORVO_ZDOTDIR
[[ -f "$ZDOTDIR/.zshrc" ]] && . "$ZDOTDIR/.zshrc"
zmodload zsh/datetime 2>/dev/null
__orvo_text=
${ESCAPE}
__orvo_mark() { builtin printf '\\e]633;%s%s\\a' "$__orvo_key" "$1" }
__orvo_first() {
  { local code=$?; setopt local_options no_xtrace } 2>/dev/null
  [[ -n "$__orvo_ran" ]] && __orvo_mark "D;$code;OrvoTime=\${EPOCHREALTIME/[.,]/}"
  __orvo_ran=
  return $code
}
__orvo_last() {
  { local code=$?; setopt local_options no_xtrace } 2>/dev/null
  __orvo_escape "$PWD"
  __orvo_mark "P;OrvoShell=zsh;OrvoCwd=$__orvo_text;OrvoJobs=$jobstates"
  __orvo_told=1
  [[ "$PS1" == *'633;A'* ]] || PS1=$'%{\\e]633;A\\a%}'"$PS1"$'%{\\e]633;B\\a%}'
  return $code
}
__orvo_preexec() {
  { setopt local_options no_xtrace } 2>/dev/null
  __orvo_ran=1
  __orvo_escape "$1"
  __orvo_mark "E;$__orvo_text"
  __orvo_escape "$PWD"
  __orvo_mark "C;OrvoTime=\${EPOCHREALTIME/[.,]/};OrvoCwd=$__orvo_text"
}
autoload -Uz add-zsh-hook
precmd_functions=(__orvo_first $precmd_functions __orvo_last)
(( $+functions[precmd] )) && functions[precmd]="{ __orvo_first } 2>/dev/null
$functions[precmd]"
add-zsh-hook preexec __orvo_preexec
# After a hook that fails or is interrupted, zsh skips the remaining hooks, but still starts to read a line.
__orvo_begin_line() {
  [[ "$CONTEXT" == start ]] || return 0
  [[ -n "$__orvo_told" ]] || { __orvo_first; __orvo_last; zle reset-prompt }
  __orvo_told=
}
autoload -Uz add-zle-hook-widget
add-zle-hook-widget line-init __orvo_begin_line 2>/dev/null
__orvo_empty() { BUFFER=; zle -K main }
zle -N __orvo_empty
bindkey -M viins '^E^U' __orvo_empty
bindkey -M vicmd '^E^U' __orvo_empty
__orvo_renew() { while IFS= read -r __orvo_text; do export "$__orvo_text"; done < "$__orvo_keys" }
zle -N __orvo_renew
__orvo_tell() {
  { setopt local_options no_xtrace } 2>/dev/null
  __orvo_escape "$BUFFER"
  __orvo_mark "L;$__orvo_text"
}
zle -N __orvo_tell
__orvo_add() {
  local __orvo_name
  local -a __orvo_names __orvo_options=("\${@[1,(i)-(|-)]}")
  # With these options, compadd only fills variables.
  [[ " $__orvo_options" == *\\ -[OAD]\\ * ]] && { builtin compadd "$@"; return }
  local __orvo_folder=$__orvo_options[\${__orvo_options[(i)-p]}+1]
  builtin compadd -A __orvo_names "$@"
  for __orvo_name in $__orvo_names; do
    __orvo_name=$__orvo_folder\${(Q)__orvo_name}
    [[ " $__orvo_options" =~ ' -[QqnelUak12]*f' && -d $__orvo_name ]] && __orvo_name+=/
    __orvo_found+=("$__orvo_name")
  done
  builtin compadd "$@"
}
__orvo_list() {
  functions[compadd]=$functions[__orvo_add]
  _main_complete
  unfunction compadd
  compstate[insert]= compstate[list]=
}
zle -C __orvo_list complete-word __orvo_list
__orvo_complete() {
  { setopt local_options no_xtrace } 2>/dev/null
  { IFS= read -r __orvo_text; IFS= read -r BUFFER } < "$__orvo_keys"
  : >| "$__orvo_keys"
  builtin cd -q -- "$__orvo_text"
  # At its end, this shell would overwrite the history file with its older list.
  unset HISTFILE
  (( $+functions[_main_complete] )) || { autoload -Uz compinit; compinit -u -d "\${__orvo_keys:h:h}/zcompdump" }
  CURSOR=$#BUFFER __orvo_found=()
  zle __orvo_list
  BUFFER=
  __orvo_escape "\${(F)__orvo_found[1,200]}"
  __orvo_mark "M;$__orvo_text"
}
zle -N __orvo_complete
for __orvo_text in emacs viins vicmd; do
  bindkey -M $__orvo_text '^[[633~' __orvo_renew
  bindkey -M $__orvo_text '^[[634~' __orvo_empty
  bindkey -M $__orvo_text '^[[635~' __orvo_tell
  bindkey -M $__orvo_text '^[[636~' __orvo_complete
done
:
`

const FISH = `read -g __orvo_key < $ORVO_KEY; true > $ORVO_KEY; set -g __orvo_keys (string replace -r '\\.\\d+$' '' -- $ORVO_KEY); set -e ORVO_KEY; set -e ORVO_FISH
function __orvo_text
  string replace -a '\\\\' '\\\\\\\\' -- $argv | string replace -a ';' '\\\\x3b' | string replace -a \\e '\\\\x1b' | string replace -a \\a '\\\\x07' | string join '\\\\x0a'
end
function __orvo_mark; printf '\\e]633;%s%s\\a' $__orvo_key "$argv[1]"; end
function __orvo_before --on-event fish_preexec
  # While a command runs, fish_prompt is the person's own function. Python's virtual environments copy it, and would copy the marks, too.
  functions -e fish_prompt
  functions -c __orvo_theirs fish_prompt
  functions -e __orvo_theirs
  __orvo_mark "E;"(__orvo_text $argv[1])
  __orvo_mark "C;OrvoCwd="(__orvo_text $PWD)
end
function __orvo_after --on-event fish_postexec
  set -l last $status $status_generation
  test "$last[2]" = "$__orvo_generation"; and set last[1] 0
  set -g __orvo_generation $last[2]
  __orvo_mark "D;$last[1]"
end
function __orvo_ready --on-event fish_prompt
  for pair in $__orvo_lent
    set -l former (string split -m 1 = -- $pair)
    test -n "$former[2]"; and set -gx $former; or set -eg $former[1]
  end
  set -eg __orvo_lent
  set -l jobs (jobs -p)
  __orvo_mark "P;OrvoShell=fish;OrvoCwd="(__orvo_text $PWD)";OrvoJobs=$jobs"
  functions -q __orvo_theirs; and return
  functions -c fish_prompt __orvo_theirs
  functions -e fish_prompt
  # The person's prompt may show $status, so nothing runs before it.
  function fish_prompt; printf '\\e]633;A\\a%s\\e]633;B\\a' (__orvo_theirs | string collect -N); end
end
function __orvo_empty
  commandline ''
  test "$fish_key_bindings" = fish_vi_key_bindings; and set fish_bind_mode insert
end
bind -M default \\ce\\cu __orvo_empty
bind -M insert \\ce\\cu __orvo_empty
function __orvo_renew
  while read -l line
    set -l pair (string split -m 1 = -- $line)
    set -l name $pair[1]
    set -ga __orvo_lent "$name=$$name"
    set -gx $pair
  end < $__orvo_keys
end
bind -M default \\e\\[633~ __orvo_renew
bind -M insert \\e\\[633~ __orvo_renew
function __orvo_tell
  set -l line (commandline)
  set -q line[1]; or set line ''
  __orvo_mark "L;"(__orvo_text $line)
end
bind -M default \\e\\[635~ __orvo_tell
bind -M insert \\e\\[635~ __orvo_tell
function __orvo_complete
  set -l asked
  while read -l line; set -a asked $line; end < $__orvo_keys
  true > $__orvo_keys
  builtin cd $asked[1]
  __orvo_mark "M;"(__orvo_text (complete --do-complete=$asked[2])[1..200] '')
end
bind -M default \\e\\[636~ __orvo_complete
bind -M insert \\e\\[636~ __orvo_complete
# Without this, fish drops tabs from pasted text.
bind -M paste \\t 'commandline -i \\t'
`
/**
 * File that each fish reads before the person's settings. If a shell was replaced by fish with `exec`, Orvo's arguments are
 * missing, and this file adds the marks instead.
 */
const FISH_AGAIN = `if set -q ORVO_AGAIN
  set -g __orvo_ran $ORVO_AGAIN
  set -e ORVO_AGAIN; set -e XDG_DATA_DIRS
  test -n "$ORVO_DATA_DIRS"; and set -gx XDG_DATA_DIRS $ORVO_DATA_DIRS
  set -e ORVO_DATA_DIRS
  # The key is gone where another program was started first, such as tmux.
  test -s "$ORVO_KEY"; and function __orvo_begin --on-event fish_prompt
    functions -e __orvo_begin
    source $ORVO_FISH
    test "$__orvo_ran" = 1; and __orvo_mark 'D;0'
    __orvo_ready
  end
end
`

export interface ShellStart {
  file: string
  args: string[]
  env: Record<string, string>
  /** Secret key that the shell's marks contain. Undefined if the shell makes no marks. */
  markKey?: string
  prepareSuccessor?: PrepareSuccessor
  /** Asks the shell how `line` may continue in `folder`. Returns the key to type for that. */
  askForNames?: (folder: string, line: string) => string
}
/**
 * Examines a submitted line. If a new shell is about to replace the running one, as with `exec zsh`, returns keys to type before
 * that line, which make the new shell print marks, too.
 */
export type PrepareSuccessor = (line: string) => string | null

/**
 * Keys to type before those that empty the line. In zsh, these would empty only one of several lines. bash may still ask whether
 * to list all completions, and would take letters of the next line for the answer. So it gets a "n", which is then deleted.
 */
export const KEYS_BEFORE_EMPTYING: Partial<Record<string, string>> = { zsh: '\x1b[634~', bash: 'n\x7f' }

const KEY_FILE_MS = 30_000

let isSwept = false
function sweepKeys(folder: string): void {
  // Deletes files that a killed backend has left there.
  if (!isSwept) rmSync(folder, { recursive: true, force: true })
  isSwept = true
  mkdirSync(folder, { recursive: true, mode: 0o700 })
}
/** Writes a file for a shell that is about to start. The shell reads it at once, so it is deleted soon. */
function writeKeyFile(file: string, text: string): void {
  writeFileSync(file, `${text}\n`, { mode: 0o600 })
  setTimeout(() => rmSync(file, { force: true }), KEY_FILE_MS).unref()
}

const MARKED = ['bash', 'zsh', 'fish']
/** Tells if the person's shell can mark where its commands begin and end. */
export const marksCommands = (env: Readonly<Record<string, string | undefined>>): boolean =>
  MARKED.includes(basename(findOwnShell(env)))
/**
 * Matches lines that do nothing but replace the shell by a new one, to read its settings again. That is done with `exec` or a
 * known function.
 */
const REPLACES =
  /^\s*(?:exec(?:\s+-l)?\s+("?)(\$SHELL|\$\{SHELL\}|[\w./-]+)\1(?:\s+(?:-l|-i|-il|-li|--login))*|omz reload)\s*$/

/**
 * Returns environment variables by which a new shell finds Orvo's start-up files, although it starts without Orvo's arguments.
 */
function variablesOf(name: string, own: string, env: Record<string, string>): Record<string, string> {
  if (name === 'zsh') return { ZDOTDIR: own, ORVO_ZDOTDIR: env.ZDOTDIR || env.HOME || '' }
  // Without arguments, bash reads only the file that ENV names, and that only in POSIX mode.
  if (name === 'bash') return { ENV: join(own, 'bashrc'), POSIXLY_CORRECT: '1' }
  const { XDG_DATA_DIRS = '' } = env
  return {
    ORVO_FISH: join(own, 'marks.fish'),
    ORVO_DATA_DIRS: XDG_DATA_DIRS,
    XDG_DATA_DIRS: `${own}:${XDG_DATA_DIRS || '/usr/local/share:/usr/share'}`,
  }
}

let areWritten = false
function writeStartFiles(own: string): void {
  const settings = join(own, 'fish', 'vendor_conf.d')
  const isNew = mkdirSync(settings, { recursive: true, mode: 0o700 }) !== undefined
  // The files have been written already. Their content never changes while the backend runs.
  if (areWritten && !isNew) return
  writeFileSync(join(own, 'bashrc'), BASH)
  writeFileSync(join(own, '.zshenv'), ZSH_ENV)
  writeFileSync(join(own, '.zprofile'), ZSH_PROFILE)
  writeFileSync(join(own, '.zshrc'), ZSH_RC)
  writeFileSync(join(own, 'marks.fish'), FISH)
  writeFileSync(join(settings, 'orvo.fish'), FISH_AGAIN)
  areWritten = true
}

/** Returns how to start the person's shell so that it marks its prompts and commands. Unknown shells start without marks. */
export function prepareShell(folder: string, env: Record<string, string>): ShellStart {
  const file = findOwnShell(env)
  const login = terminalArguments()
  try {
    if (MARKED.includes(basename(file))) return prepareMarks(file, login, folder, env)
  } catch (error) {
    // Marks need files. On a full disk, people need a terminal more than ever, to make room.
    if (!isWriteRefusal(error)) throw error
  }
  return { file, args: login, env: {} }
}
function prepareMarks(
  file: string,
  login: string[],
  folder: string,
  env: Record<string, string>,
): ShellStart {
  const name = basename(file)
  const own = join(folder, 'shell')
  const keys = join(own, 'keys')
  sweepKeys(keys)
  writeStartFiles(own)
  const markKey = randomBytes(16).toString('hex')
  // File with the variables for a shell that replaces this one. Its path is the beginning of the key file's, so the shell knows
  // it.
  const list = join(keys, randomUUID())
  let count = 0
  function passKey(): string {
    const file = `${list}.${++count}`
    writeKeyFile(file, markKey)
    return file
  }
  const ORVO_KEY = passKey()

  function prepareSuccessor(line: string): string | null {
    const found = REPLACES.exec(line)
    if (!found) return null
    const program = found[2] ?? '$'
    const next = program.startsWith('$') ? file : program
    if (!MARKED.includes(basename(next)) || !findProgram(next)) return null
    const variables = { ...variablesOf(basename(next), own, env), ORVO_KEY: passKey(), ORVO_AGAIN: '1' }
    const lines = Object.entries(variables).map(pair => `${pair.join('=')}\n`)
    writeFileSync(list, lines.join(''), { mode: 0o600 })
    return '\x1b[633~'
  }
  function askForNames(folder: string, line: string): string {
    writeFileSync(list, `${folder}\n${line}\n`, { mode: 0o600 })
    return '\x1b[636~'
  }
  const marked = { file, markKey, prepareSuccessor, askForNames }
  // bash ignores `--init-file` when it is a login shell. So it starts as an ordinary one, and Orvo's file reads the login files.
  if (name === 'bash') {
    const bash = { ORVO_KEY, ...(login.length && { ORVO_LOGIN: '1' }) }
    return { ...marked, args: ['--init-file', join(own, 'bashrc'), '-i'], env: bash }
  }
  if (name === 'zsh')
    return { ...marked, args: [...login, '-i'], env: { ...variablesOf(name, own, env), ORVO_KEY } }
  const fish = { ORVO_FISH: join(own, 'marks.fish'), ORVO_KEY }
  return { ...marked, args: [...login, '-C', 'source $ORVO_FISH'], env: fish }
}
