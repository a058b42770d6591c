import { randomBytes, randomUUID } from 'node:crypto'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { findProgram } from '@system/programs.ts'
import { findOwnShell, terminalArguments } from '@system/shells.ts'

// Our start-up files read the person's own first and change none of them. Each prompt is framed by marks: A before it,
// B behind it, E with the command line, C before the output, D with the exit code behind it. A small "e" says that the
// history may not have kept the line, and that this may be the one before. L answers a key that only we type: it tells the
// line that is being written. Who waits for a prompt or a command waits for each process that we start before it, so there
// are as few as can be: bash gives its history's last line as it is (H).
//
// A key in the marks tells them from printed text that pretends to be one. The shell reads it from a file, which it
// empties, and keeps it to itself: programs get neither its variables nor find the key in its environment. Tracing is
// off in our functions, for a trace may go to a log.
//
// D comes before whatever others do between two commands, and P behind it. Ctrl+E and Ctrl+U, with which a composer empties
// the line, do so in each keymap: in one for commands they would leave it and run it with what follows. Of several lines zsh
// deletes the last one alone, and the others would run, too: there a key that only we type goes before (see `emptiesLine`).
//
// A hidden shell (see `shell-completion.ts`) answers another such key with what may stand next in a line, one name a row (M).
// It reads the folder and the line from a file: typed, the line would go through the person's own key bindings.
//
// Many load their settings anew by replacing the shell with a fresh one. It starts without our arguments, so a key that only
// we type makes the old shell hand over the variables by which the new one finds us (see `prepareSuccessor`). fish refuses to
// go while jobs are stopped: it takes them back at its next prompt. What Ctrl+Z stops or "&" leaves running has no code there:
// that of the command before it still stands, of the same generation.

const ESCAPE = `__orvo_escape() { __orvo_text="\${1//\\\\/\\\\\\\\}"; __orvo_text="\${__orvo_text//;/\\\\x3b}"; __orvo_text="\${__orvo_text//$'\\n'/\\\\x0a}"; __orvo_text="\${__orvo_text//$'\\e'/\\\\x1b}"; __orvo_text="\${__orvo_text//$'\\a'/\\\\x07}"; }`

const BASH = `{ IFS= read -r __orvo_key < "$ORVO_KEY"; : >| "$ORVO_KEY"; } 2>/dev/null
__orvo_keys=\${ORVO_KEY%.*} __orvo_ran=$ORVO_AGAIN
unset ORVO_KEY ORVO_AGAIN; export -n __orvo_key __orvo_keys __orvo_ran
if [ -n "$__orvo_ran" ]; then
  unset POSIXLY_CORRECT ENV; shopt -u inherit_errexit
  [ "$HISTFILE" = ~/.sh_history ] && HISTFILE=~/.bash_history
  shopt -q login_shell && ORVO_LOGIN=1
fi
if [ -n "$ORVO_LOGIN" ]; then
  unset ORVO_LOGIN
  [ -r /etc/profile ] && . /etc/profile
  for __orvo_file in ~/.bash_profile ~/.bash_login ~/.profile; do
    [ -r "$__orvo_file" ] && . "$__orvo_file" && break
  done
  unset __orvo_file
else
  [ -r /etc/bash.bashrc ] && . /etc/bash.bashrc
  [ -r ~/.bashrc ] && . ~/.bashrc
fi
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
  case "$PROMPT_COMMAND" in *__orvo_first*) ;; *) PROMPT_COMMAND="__orvo_first\${PROMPT_COMMAND:+; $PROMPT_COMMAND}" ;; esac
  case "$PS0" in *__orvo_before*) ;; *) PS0=$__orvo_ps0$PS0 ;; esac
  __orvo_line=$HISTCMD
  __orvo_escape "$PWD"
  __orvo_mark "P;OrvoCwd=$__orvo_text"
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
    # With 124 it has only loaded how this command is completed.
    [ $? = 124 ] || break
  done &>/dev/null
  # Without a function these are options as compgen takes them, and the command's name behind them.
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
__orvo_ps0='\${__orvo_ran:0:$((__orvo_ran=1,0))}$(__orvo_before)'
__orvo_text="\${BASH_VERSINFO[0]}\${BASH_VERSINFO[1]}"
if [ "$__orvo_text" -ge 51 ]; then
  # Who reads the settings again replaces the first of several alone, and the last one mends that.
  PROMPT_COMMAND=("__orvo_first\${PROMPT_COMMAND:+; \${PROMPT_COMMAND%;}}" "\${PROMPT_COMMAND[@]:1}" __orvo_last)
elif [ "$__orvo_text" -ge 44 ]; then
  PROMPT_COMMAND="__orvo_first\${PROMPT_COMMAND:+; \${PROMPT_COMMAND%;}}; __orvo_last"
fi
[ "$__orvo_text" -ge 44 ] && PS0="$__orvo_ps0\${PS0-}"
bind -m vi-insert '"\\C-e\\C-u": kill-whole-line' 2>/dev/null
bind -m vi-command '"\\C-e\\C-u": "ddi"' 2>/dev/null
for __orvo_text in emacs vi-insert vi-command; do
  bind -m "$__orvo_text" -x '"\\e[633~": __orvo_renew' 2>/dev/null
  bind -m "$__orvo_text" -x '"\\e[635~": __orvo_tell' 2>/dev/null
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
// macOS puts the history into the folder of these files, which is ours until now.
const ZSH_RC = `[[ "$HISTFILE" == "$ZDOTDIR"/* ]] && HISTFILE="$ORVO_ZDOTDIR/\${HISTFILE##*/}"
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
  __orvo_mark "P;OrvoCwd=$__orvo_text"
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
(( $+functions[precmd] )) && functions[precmd]="__orvo_first
$functions[precmd]"
add-zsh-hook preexec __orvo_preexec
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
  # Such calls only fill variables.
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
  # At its end this shell would write its old list of commands over a newer one.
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
  __orvo_mark "P;OrvoCwd="(__orvo_text $PWD)
  functions fish_prompt | string match -q '*633;A*'; and return
  functions -e __orvo_theirs
  functions -c fish_prompt __orvo_theirs
  function fish_prompt; printf '\\e]633;A\\a'; __orvo_theirs; printf '\\e]633;B\\a'; end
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
# Without this, tabs are left out of what is pasted.
bind -M paste \\t 'commandline -i \\t'
`
/** Read before the person's own settings, by a shell that has no arguments of ours. */
const FISH_AGAIN = `if set -q ORVO_AGAIN
  set -e ORVO_AGAIN; set -e XDG_DATA_DIRS
  test -n "$ORVO_DATA_DIRS"; and set -gx XDG_DATA_DIRS $ORVO_DATA_DIRS
  set -e ORVO_DATA_DIRS
  function __orvo_begin --on-event fish_prompt
    functions -e __orvo_begin
    source $ORVO_FISH
    __orvo_mark 'D;0'
    __orvo_ready
  end
end
`

export interface ShellStart {
  file: string
  args: string[]
  env: Record<string, string>
  /** Stands in the shell's marks; absent when it makes none. */
  markKey?: string
  prepareSuccessor?: PrepareSuccessor
  /** Answers the key that makes the shell tell what may stand next in a line, as if it were written in this folder. */
  askForNames?: (folder: string, line: string) => string
}
/** A fresh shell in place of the one that runs. */
export interface Successor {
  name: string
  /** Typed before the line that starts it, they let it mark its commands, too. */
  keys: string
}
/** Null for a line that does anything else. */
export type PrepareSuccessor = (line: string) => Successor | null

/** What to type before the keys that empty the line, where those may leave something. */
export const emptiesLine = (shell: string | undefined): string => (shell === 'zsh' ? '\x1b[634~' : '')

const KEY_FILE_MS = 30_000

let isSwept = false
function sweepKeys(folder: string): void {
  // What a killed program left there.
  if (!isSwept) rmSync(folder, { recursive: true, force: true })
  isSwept = true
  mkdirSync(folder, { recursive: true, mode: 0o700 })
}
/** Only for a shell that reads it now. */
function writeKeyFile(file: string, text: string): void {
  writeFileSync(file, `${text}\n`, { mode: 0o600 })
  setTimeout(() => rmSync(file, { force: true }), KEY_FILE_MS).unref()
}

const MARKED = ['bash', 'zsh', 'fish']
/** Whether the person's own shell marks where its commands begin and end. */
export const marksCommands = (env: Readonly<Record<string, string | undefined>>): boolean =>
  MARKED.includes(basename(findOwnShell(env)))
/** A line that does nothing but replace the shell by another one that reads its settings, itself or by a known function. */
const REPLACES =
  /^\s*(?:exec(?:\s+-l)?\s+("?)(\$SHELL|\$\{SHELL\}|[\w./-]+)\1(?:\s+(?:-l|-i|-il|-li|--login))*|omz reload)\s*$/

/** By which variables a shell without arguments of ours finds our files. */
function variablesOf(name: string, own: string, env: Record<string, string>): Record<string, string> {
  if (name === 'zsh') return { ZDOTDIR: own, ORVO_ZDOTDIR: env.ZDOTDIR || env.HOME || '' }
  // It takes no file for granted but this one, and only so.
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
  // They stay the same for as long as we run.
  if (areWritten && !isNew) return
  areWritten = true
  writeFileSync(join(own, 'bashrc'), BASH)
  writeFileSync(join(own, '.zshenv'), ZSH_ENV)
  writeFileSync(join(own, '.zprofile'), ZSH_PROFILE)
  writeFileSync(join(own, '.zshrc'), ZSH_RC)
  writeFileSync(join(own, 'marks.fish'), FISH)
  writeFileSync(join(settings, 'orvo.fish'), FISH_AGAIN)
}

/** How to start the person's shell so that it marks its prompts and commands; other shells start as they are. */
export function prepareShell(folder: string, env: Record<string, string>): ShellStart {
  const file = findOwnShell(env)
  const login = terminalArguments()
  const name = basename(file)
  if (!MARKED.includes(name)) return { file, args: login, env: {} }
  const own = join(folder, 'shell')
  const keys = join(own, 'keys')
  sweepKeys(keys)
  writeStartFiles(own)
  const markKey = randomBytes(16).toString('hex')
  // Every shell of the terminal finds the list of these variables where its own key was, without the number.
  const list = join(keys, randomUUID())
  let count = 0
  function passKey(): string {
    const file = `${list}.${++count}`
    writeKeyFile(file, markKey)
    return file
  }
  const ORVO_KEY = passKey()

  function prepareSuccessor(line: string): Successor | null {
    const found = REPLACES.exec(line)
    if (!found) return null
    const program = found[2] ?? '$'
    const next = program.startsWith('$') ? file : program
    if (!MARKED.includes(basename(next)) || !findProgram(next)) return null
    const variables = { ...variablesOf(basename(next), own, env), ORVO_KEY: passKey(), ORVO_AGAIN: '1' }
    const lines = Object.entries(variables).map(pair => `${pair.join('=')}\n`)
    writeFileSync(list, lines.join(''), { mode: 0o600 })
    return { name: basename(next), keys: '\x1b[633~' }
  }
  function askForNames(folder: string, line: string): string {
    writeFileSync(list, `${folder}\n${line}\n`, { mode: 0o600 })
    return '\x1b[636~'
  }
  const marked = { file, markKey, prepareSuccessor, askForNames }
  // It reads no file of ours as a login shell, so ours does what such a shell would.
  if (name === 'bash') {
    const bash = { ORVO_KEY, ...(login.length && { ORVO_LOGIN: '1' }) }
    return { ...marked, args: ['--init-file', join(own, 'bashrc'), '-i'], env: bash }
  }
  if (name === 'zsh')
    return { ...marked, args: [...login, '-i'], env: { ...variablesOf(name, own, env), ORVO_KEY } }
  const fish = { ORVO_FISH: join(own, 'marks.fish'), ORVO_KEY }
  return { ...marked, args: [...login, '-C', 'source $ORVO_FISH'], env: fish }
}
