import { mkdirSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'

// Our start-up files read the person's own first and change none of them. Each prompt is framed by marks: A before it,
// B behind it, E with the command line, C before the output, D with the exit code behind it.

const ESCAPE = `__orvo_text() { local s="\${1//\\\\/\\\\\\\\}"; s="\${s//;/\\\\x3b}"; s="\${s//$'\\n'/\\\\x0a}"; s="\${s//$'\\e'/\\\\x1b}"; printf '%s' "\${s//$'\\a'/\\\\x07}"; }`

const BASH = `[ -r /etc/bash.bashrc ] && . /etc/bash.bashrc
[ -r ~/.bashrc ] && . ~/.bashrc
${ESCAPE}
__orvo_mark() { builtin printf '\\e]633;%s\\a' "$1"; }
__orvo_ran=
__orvo_first() {
  local code=$?
  [ -n "$__orvo_ran" ] && __orvo_mark "D;$code;OrvoTime=\${EPOCHREALTIME/[.,]/}"
  __orvo_ran=
  return $code
}
__orvo_last() {
  local code=$?
  __orvo_mark "P;OrvoCwd=$(__orvo_text "$PWD")"
  case "$PS1" in *633\\;A*) ;; *) PS1='\\[\\e]633;A\\a\\]'"$PS1"'\\[\\e]633;B\\a\\]' ;; esac
  return $code
}
__orvo_before() {
  local line; line=$(HISTTIMEFORMAT= builtin history 1)
  line="\${line#"\${line%%[![:space:]]*}"}"; line="\${line#* }"; line="\${line#"\${line%%[![:space:]]*}"}"
  __orvo_mark "E;$(__orvo_text "$line")"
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

const ZSH_ENV = `if [[ -f "$ORVO_ZDOTDIR/.zshenv" ]]; then
  __orvo_ours=$ZDOTDIR; ZDOTDIR=$ORVO_ZDOTDIR
  . "$ZDOTDIR/.zshenv"
  ORVO_ZDOTDIR=$ZDOTDIR; ZDOTDIR=$__orvo_ours; unset __orvo_ours
fi
`
const ZSH_RC = `ZDOTDIR=$ORVO_ZDOTDIR; unset ORVO_ZDOTDIR
[[ -f "$ZDOTDIR/.zshrc" ]] && . "$ZDOTDIR/.zshrc"
zmodload zsh/datetime 2>/dev/null
${ESCAPE}
__orvo_mark() { builtin printf '\\e]633;%s\\a' "$1" }
__orvo_precmd() {
  local code=$?
  [[ -n "$__orvo_ran" ]] && __orvo_mark "D;$code;OrvoTime=\${EPOCHREALTIME/[.,]/}"
  __orvo_ran=
  __orvo_mark "P;OrvoCwd=$(__orvo_text "$PWD")"
  [[ "$PS1" == *'633;A'* ]] || PS1=$'%{\\e]633;A\\a%}'"$PS1"$'%{\\e]633;B\\a%}'
  return $code
}
__orvo_preexec() {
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
      return { file, args: ['--init-file', init, '-i'], env: {} }
    }
    case 'zsh': {
      writeFileSync(join(own, '.zshenv'), ZSH_ENV)
      writeFileSync(join(own, '.zshrc'), ZSH_RC)
      const home = env.ZDOTDIR || env.HOME || ''
      return { file, args: ['-i'], env: { ZDOTDIR: own, ORVO_ZDOTDIR: home } }
    }
    default:
      return { file, args: [], env: {} }
  }
}
