import { randomBytes, randomUUID } from 'node:crypto'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { findOwnShell, terminalArguments } from '@system/shells.ts'

// Our start-up files read the person's own first and change none of them. Each prompt is framed by marks: A before it,
// B behind it, E with the command line, C before the output, D with the exit code behind it. A small "e" says that the
// history may not have kept the line, and that this may be the one before. Who waits for a prompt or a command waits for
// each process that we start before it, so there are as few as can be: bash gives its history's last line as it is (H).
//
// A key in the marks tells them from printed text that pretends to be one. The shell reads it from a file, which it
// empties, and keeps it to itself: programs get neither its variables nor find the key in its environment. Tracing is
// off in our functions, for a trace may go to a log.
//
// D comes before whatever others do between two commands, and P behind it. Ctrl+E and Ctrl+U, with which a composer empties
// the line, do so in each keymap: in one for commands they would leave it and run it with what follows.

const ESCAPE = `__orvo_escape() { __orvo_text="\${1//\\\\/\\\\\\\\}"; __orvo_text="\${__orvo_text//;/\\\\x3b}"; __orvo_text="\${__orvo_text//$'\\n'/\\\\x0a}"; __orvo_text="\${__orvo_text//$'\\e'/\\\\x1b}"; __orvo_text="\${__orvo_text//$'\\a'/\\\\x07}"; }`

const BASH = `{ IFS= read -r __orvo_key < "$ORVO_KEY"; : >| "$ORVO_KEY"; } 2>/dev/null
unset ORVO_KEY; export -n __orvo_key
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
__orvo_ran=
__orvo_first() {
  { local code=$? -; set +x; } 2>/dev/null
  [ -n "$__orvo_ran" ] && __orvo_mark "D;$code;OrvoTime=\${EPOCHREALTIME/[.,]/}"
  __orvo_ran=
  return $code
}
__orvo_last() {
  { local code=$? -; set +x; } 2>/dev/null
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
if [ "\${BASH_VERSINFO[0]}\${BASH_VERSINFO[1]}" -ge 44 ]; then
  if [[ "$(declare -p PROMPT_COMMAND 2>/dev/null)" == "declare -a"* ]]; then
    PROMPT_COMMAND=(__orvo_first "\${PROMPT_COMMAND[@]}" __orvo_last)
  else
    PROMPT_COMMAND="__orvo_first\${PROMPT_COMMAND:+; \${PROMPT_COMMAND%;}}; __orvo_last"
  fi
  PS0='\${__orvo_ran:0:$((__orvo_ran=1,0))}$(__orvo_before)'"\${PS0-}"
fi
bind -m vi-insert '"\\C-e\\C-u": kill-whole-line' 2>/dev/null
bind -m vi-command '"\\C-e\\C-u": "ddi"' 2>/dev/null
`

const ZSH_ENV = `{ IFS= read -r __orvo_key < "$ORVO_KEY"; : >| "$ORVO_KEY" } 2>/dev/null
unset ORVO_KEY; typeset -gH +x __orvo_key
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
__orvo_ran= __orvo_text=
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
`

const FISH = `read -g __orvo_key < $ORVO_KEY; true > $ORVO_KEY; set -e ORVO_KEY; set -e ORVO_FISH
function __orvo_text
  string replace -a '\\\\' '\\\\\\\\' -- $argv | string replace -a ';' '\\\\x3b' | string replace -a \\e '\\\\x1b' | string replace -a \\a '\\\\x07' | string join '\\\\x0a'
end
function __orvo_mark; printf '\\e]633;%s%s\\a' $__orvo_key "$argv[1]"; end
function __orvo_before --on-event fish_preexec
  __orvo_mark "E;"(__orvo_text $argv[1])
  __orvo_mark "C;OrvoCwd="(__orvo_text $PWD)
end
function __orvo_after --on-event fish_postexec
  __orvo_mark "D;$status"
end
function __orvo_ready --on-event fish_prompt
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
# Without this, tabs are left out of what is pasted.
bind -M paste \\t 'commandline -i \\t'
`

export interface ShellStart {
  file: string
  args: string[]
  env: Record<string, string>
  /** Stands in the shell's marks; absent when it makes none. */
  markKey?: string
}

const KEY_FILE_MS = 30_000

let isSwept = false
function makeKey(own: string): { markKey: string; file: string } {
  const folder = join(own, 'keys')
  // What a killed program left there.
  if (!isSwept) rmSync(folder, { recursive: true, force: true })
  isSwept = true
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const markKey = randomBytes(16).toString('hex')
  const file = join(folder, randomUUID())
  writeFileSync(file, `${markKey}\n`, { mode: 0o600 })
  setTimeout(() => rmSync(file, { force: true }), KEY_FILE_MS).unref()
  return { markKey, file }
}

/** How to start the person's shell so that it marks its prompts and commands; other shells start as they are. */
export function prepareShell(folder: string, env: Record<string, string>): ShellStart {
  const file = findOwnShell(env)
  const own = join(folder, 'shell')
  mkdirSync(own, { recursive: true, mode: 0o700 })
  const login = terminalArguments()
  switch (basename(file)) {
    case 'bash': {
      const init = join(own, 'bashrc')
      writeFileSync(init, BASH)
      const key = makeKey(own)
      // It reads no file of ours as a login shell, so ours does what such a shell would.
      const bash = { ORVO_KEY: key.file, ...(login.length && { ORVO_LOGIN: '1' }) }
      return { file, args: ['--init-file', init, '-i'], env: bash, markKey: key.markKey }
    }
    case 'zsh': {
      writeFileSync(join(own, '.zshenv'), ZSH_ENV)
      writeFileSync(join(own, '.zprofile'), ZSH_PROFILE)
      writeFileSync(join(own, '.zshrc'), ZSH_RC)
      const home = env.ZDOTDIR || env.HOME || ''
      const key = makeKey(own)
      const zsh = { ZDOTDIR: own, ORVO_ZDOTDIR: home, ORVO_KEY: key.file }
      return { file, args: [...login, '-i'], env: zsh, markKey: key.markKey }
    }
    case 'fish': {
      const init = join(own, 'marks.fish')
      writeFileSync(init, FISH)
      const key = makeKey(own)
      const fish = { ORVO_FISH: init, ORVO_KEY: key.file }
      return { file, args: [...login, '-C', 'source $ORVO_FISH'], env: fish, markKey: key.markKey }
    }
    default:
      return { file, args: login, env: {} }
  }
}
