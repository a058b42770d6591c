import { randomBytes, randomUUID } from 'node:crypto'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'

// Our start-up files read the person's own first and change none of them. Each prompt is framed by marks: A before it,
// B behind it, E with the command line, C before the output, D with the exit code behind it. A small "e" says that the
// history may not have kept the line, and that this may be the one before.
//
// A key in the marks tells them from printed text that pretends to be one. The shell reads it from a file, which it
// empties, and keeps it to itself: programs get neither its variables nor find the key in its environment. Tracing is
// off in our functions, for a trace may go to a log.

const ESCAPE = `__orvo_text() { local s="\${1//\\\\/\\\\\\\\}"; s="\${s//;/\\\\x3b}"; s="\${s//$'\\n'/\\\\x0a}"; s="\${s//$'\\e'/\\\\x1b}"; printf '%s' "\${s//$'\\a'/\\\\x07}"; }`

const BASH = `{ IFS= read -r __orvo_key < "$ORVO_KEY"; : >| "$ORVO_KEY"; } 2>/dev/null
unset ORVO_KEY; export -n __orvo_key
[ -r /etc/bash.bashrc ] && . /etc/bash.bashrc
[ -r ~/.bashrc ] && . ~/.bashrc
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
  __orvo_mark "P;OrvoCwd=$(__orvo_text "$PWD")"
  case "$PS1" in *633\\;A*) ;; *) PS1='\\[\\e]633;A\\a\\]'"$PS1"'\\[\\e]633;B\\a\\]' ;; esac
  return $code
}
__orvo_before() {
  { local letter=E line -; set +x; } 2>/dev/null
  [ "$HISTCMD" = "$__orvo_line" ] && letter=e
  line=$(HISTTIMEFORMAT= builtin history 1)
  line="\${line#"\${line%%[![:space:]]*}"}"; line="\${line#* }"; line="\${line#"\${line%%[![:space:]]*}"}"
  __orvo_mark "$letter;$(__orvo_text "$line")"
  __orvo_mark "C;OrvoTime=\${EPOCHREALTIME/[.,]/};OrvoCwd=$(__orvo_text "$PWD")"
}
if [ "\${BASH_VERSINFO[0]}\${BASH_VERSINFO[1]}" -ge 44 ]; then
  if [[ "$(declare -p PROMPT_COMMAND 2>/dev/null)" == "declare -a"* ]]; then
    PROMPT_COMMAND=(__orvo_first "\${PROMPT_COMMAND[@]}" __orvo_last)
  else
    PROMPT_COMMAND="__orvo_first\${PROMPT_COMMAND:+; \${PROMPT_COMMAND%;}}; __orvo_last"
  fi
  PS0='\${__orvo_ran:0:$((__orvo_ran=1,0))}$(__orvo_before)'"\${PS0-}"
fi
`

const ZSH_ENV = `{ IFS= read -r __orvo_key < "$ORVO_KEY"; : >| "$ORVO_KEY" } 2>/dev/null
unset ORVO_KEY; typeset -gH +x __orvo_key
if [[ -f "$ORVO_ZDOTDIR/.zshenv" ]]; then
  __orvo_ours=$ZDOTDIR; ZDOTDIR=$ORVO_ZDOTDIR
  . "$ZDOTDIR/.zshenv"
  ORVO_ZDOTDIR=$ZDOTDIR; ZDOTDIR=$__orvo_ours; unset __orvo_ours
fi
`
const ZSH_RC = `ZDOTDIR=$ORVO_ZDOTDIR; unset ORVO_ZDOTDIR
[[ -f "$ZDOTDIR/.zshrc" ]] && . "$ZDOTDIR/.zshrc"
zmodload zsh/datetime 2>/dev/null
${ESCAPE}
__orvo_mark() { builtin printf '\\e]633;%s%s\\a' "$__orvo_key" "$1" }
__orvo_precmd() {
  { local code=$?; setopt local_options no_xtrace } 2>/dev/null
  [[ -n "$__orvo_ran" ]] && __orvo_mark "D;$code;OrvoTime=\${EPOCHREALTIME/[.,]/}"
  __orvo_ran=
  __orvo_mark "P;OrvoCwd=$(__orvo_text "$PWD")"
  [[ "$PS1" == *'633;A'* ]] || PS1=$'%{\\e]633;A\\a%}'"$PS1"$'%{\\e]633;B\\a%}'
  return $code
}
__orvo_preexec() {
  { setopt local_options no_xtrace } 2>/dev/null
  __orvo_ran=1
  __orvo_mark "E;$(__orvo_text "$1")"
  __orvo_mark "C;OrvoTime=\${EPOCHREALTIME/[.,]/};OrvoCwd=$(__orvo_text "$PWD")"
}
autoload -Uz add-zsh-hook
add-zsh-hook precmd __orvo_precmd
add-zsh-hook preexec __orvo_preexec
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
  const file = env.SHELL || (process.platform === 'win32' ? 'powershell.exe' : '/bin/sh')
  const own = join(folder, 'shell')
  mkdirSync(own, { recursive: true, mode: 0o700 })
  switch (basename(file)) {
    case 'bash': {
      const init = join(own, 'bashrc')
      writeFileSync(init, BASH)
      const key = makeKey(own)
      return { file, args: ['--init-file', init, '-i'], env: { ORVO_KEY: key.file }, markKey: key.markKey }
    }
    case 'zsh': {
      writeFileSync(join(own, '.zshenv'), ZSH_ENV)
      writeFileSync(join(own, '.zshrc'), ZSH_RC)
      const home = env.ZDOTDIR || env.HOME || ''
      const key = makeKey(own)
      const zsh = { ZDOTDIR: own, ORVO_ZDOTDIR: home, ORVO_KEY: key.file }
      return { file, args: ['-i'], env: zsh, markKey: key.markKey }
    }
    default:
      return { file, args: [], env: {} }
  }
}
