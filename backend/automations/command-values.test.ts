import { spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { fillCommand, markOf, withOwnVariables } from './command-values.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-values-'))
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

const HOSTILE = `it's "$(touch pwned)" \`touch pwned\` x[$(touch pwned)] \\ $HOME *\nEOF\ntouch pwned`
const fill = (template: string, text: string) =>
  fillCommand(template.replace('{{ v }}', markOf(1)), [{ source: 'v', text }])
const run = (command: string, env = {}) =>
  spawnSync('/bin/sh', ['-c', command], {
    cwd: folder,
    env: { PATH: process.env.PATH, ...env },
    encoding: 'utf8',
  })

it.each([
  `printf %s {{ v }}`,
  `printf %s "a {{ v }}"`,
  `printf %s 'a {{ v }} "b"'`,
  `printf %s \\{{ v }}`,
  `# don't forget\nprintf %s "{{ v }}"`,
  `text="$(printf %s "{{ v }}")"; printf %s "$text"`,
  'printf %s "`printf %s {{ v }}`"',
  'printf %s "${none:-{{ v }}}"',
  'cat <<EOF\n{{ v }}\nEOF',
  `cat <<'EOF' | cat\n{{ v }}\nEOF`,
  `sh -c 'printf %s "{{ v }}"'`,
  `sh -c "sh -c \\"printf %s '{{ v }}'\\""`,
  `sh -c 'printf %s "$1"' sh {{ v }}`,
  `eval printf %s {{ v }}`,
  `trap "printf %s '{{ v }}'" EXIT`,
  `x={{ v }}; sh -c 'printf %s "$1"' sh "$x"`,
  `export x="{{ v }}"; sh -c 'printf %s "$x"'`,
  `n=$(printf %s "{{ v }}" | tee text | wc -l); echo $((n + 1)); cat text`,
  `if true; then for text in {{ v }}; do printf %s "$text"; done; fi`,
])('%j prints a value as it is, also where it looks like commands', template => {
  const filled = fill(template, HOSTILE)
  expect(run(filled.command, filled.env).stdout).toContain(HOSTILE)
  expect(run(withOwnVariables(filled)).stdout).toContain(HOSTILE)
  expect(existsSync(join(folder, 'pwned'))).toBe(false)
})
it.each([
  ['echo $(( {{ v }} + 1 ))', '41', '42'],
  ['n="{{ v }}"; echo $(( n + 1 ))', '41', '42'],
  [`bash -c 'for ((n = {{ v }}; n < 9; n++)); do echo $n; done'`, '8', '8'],
  [`bash -c 'let "n = {{ v }} + 1"; echo $n'`, '41', '42'],
  [`echo a | sed -e 's/a/{{ v }}/'`, 'Say hello', 'Say hello'],
  [`echo hello | awk -F : "/{{ v }}/ { print }"`, 'hell', 'hello'],
  [`env sh -c "echo v{{ v }}"`, '1.2-beta', 'v1.2-beta'],
  [`sh <<'EOF'\necho {{ v }}\nEOF`, 'main', 'main'],
  [`echo "echo {{ v }}" | sh`, 'main', 'main'],
  [`x="{{ v }}"; eval "printf %s '$x'"`, 'Fix it (again)', 'Fix it (again)'],
  [`for x in {{ v }}; do y="echo $x"; sh -c "$y"; done`, 'Fix it', 'Fix it'],
  [`x={{ v }}; node -e "console.log('$x')"`, 'src/a=b.js', 'src/a=b.js'],
])('%j accepts only values that can’t break out of their place', (template, harmless, output) => {
  const filled = fill(template, harmless)
  expect(run(filled.command, filled.env).stdout.trim()).toBe(output)
  expect(() => fill(template, HOSTILE)).toThrow('{{ v }}')
})
