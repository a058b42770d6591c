/*
 * Checks the script sources in two ways. A table of cases hands text straight to the `read` of one
 * source, with a made-up folder, and compares only the commands. The other tests write real files
 * below one temporary folder and run `scanScripts` on them, so the choice of files, the grouping,
 * the labels and the fallbacks are covered too. The workspace test scans that shared folder itself
 * and therefore has to run before the tests that add subfolders with sources of their own.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync, truncateSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { cargoScripts } from './cargo-scripts.ts'
import { composerScripts } from './composer-scripts.ts'
import { denoScripts } from './deno-scripts.ts'
import { dotnetScripts } from './dotnet-scripts.ts'
import { goScripts } from './go-scripts.ts'
import { gradleScripts, mavenScripts } from './java-scripts.ts'
import { justScripts } from './just-scripts.ts'
import { makeScripts } from './make-scripts.ts'
import { pythonScripts } from './python-scripts.ts'
import { scanScripts } from './scan-scripts.ts'
import type { ScriptSource, SourceFolder } from './script-source.ts'

/**
 * Made once when the module loads, not before each test, so files of earlier tests are still there
 * in later ones.
 */
const root = mkdtempSync(join(tmpdir(), 'orvo-scan-'))
// Links are removed as links, so neither the loop back to this folder nor the links to `/dev/zero`
// are followed here.
afterAll(() => rmSync(root, { recursive: true, force: true }))

/** Returns the commands that are found in a file. `beside` lists what else is in its folder and in subfolders. */
async function commands(source: ScriptSource, text: string, beside: Record<string, string[]> = {}) {
  // Nothing of this exists on disk. A source sees only the text, the names under the key "." and
  // what `list` returns, so a case has to name each neighbour that its result depends on, such as
  // `uv.lock` for `uv run`.
  const folder: SourceFolder = {
    path: '/p',
    relative: '',
    names: new Set(beside['.']),
    above: null,
    // The key has to be the path exactly as the source asks for it, such as "src/bin". Other paths
    // give an empty list, as `SourceFolder` demands for a missing subfolder.
    list: below => Promise.resolve(beside[below] ?? []),
  }
  // If the source finds nothing and returns null, this is undefined, which differs from every
  // expected list, so the case fails with a readable comparison.
  return (await source.read(text, folder))?.scripts.map(({ command }) => command)
}

/**
 * The name completes the title "finds …". `beside` is left out where the text alone decides the
 * result.
 */
type Case = [
  name: string,
  source: ScriptSource,
  text: string,
  expected: string[],
  beside?: Record<string, string[]>,
]
// The expected commands are compared in order, so the cases also fix the sequence, such as a
// crate's programs before `cargo build`. Some texts contain traps that must give no command: in
// the first case `app.o` is left out as a target, while `test.all`, which also has a dot, stays
// because `.PHONY` names it, and `deploy` stays without being named there.
test.each<Case>([
  [
    'only tasks where a Makefile names them',
    makeScripts,
    '.PHONY: all test.all\nall: app.o\napp.o: app.c\n\tcc\ntest.all:\n\ttrue\ndeploy:\n\ttrue',
    ['make all', 'make test.all', 'make deploy'],
  ],
  [
    'no assignments of a Makefile',
    makeScripts,
    'CC := gcc\nx ::= 1\nurl = a:b\nbuild install: dep\n',
    ['make build', 'make install'],
  ],
  [
    'targets in any alphabet',
    makeScripts,
    'レシピ:\n\techo x\nпривет мир: レシピ\n',
    ["make 'レシピ'", "make 'привет'", "make 'мир'"],
  ],
  ['no patterns of a Makefile', makeScripts, '%.o: %.c\n$(OUT)/x: y\nrun:\r\n\tx', ['make run']],
  [
    'recipes that need no argument',
    justScripts,
    'x := "1"\n@lint:\n  a\nbuild mode="dev mode" *rest: lint\nneeds arg:\n',
    ['just lint', 'just build'],
  ],
  [
    'the programs that a crate names, past brackets in texts and comments',
    cargoScripts,
    '[package] # [[bin]]\nname = "a"\nabout = """\n[[bin]]\nname = "no"\n"""\n[[bin]]\nname = "b"\n[[ bin ]]\nname = \'c\'\n[dependencies]\nname = "x"',
    ['cargo run --bin b', 'cargo run --bin c', 'cargo build', 'cargo test', 'cargo check'],
  ],
  [
    'the programs that lie in their places',
    cargoScripts,
    '[package]\nname = "a"',
    ['cargo run --bin a', 'cargo run --bin tool', 'cargo build', 'cargo test', 'cargo check'],
    { src: ['main.rs', 'bin'], 'src/bin': ['tool.rs'] },
  ],
  [
    'no program in a library',
    cargoScripts,
    '[package]\nname = "a"',
    ['cargo build', 'cargo test', 'cargo check'],
    { src: ['lib.rs'] },
  ],
  [
    'entry points and tasks of Python tools, dotted, quoted and in tables of their own',
    pythonScripts,
    '[project]\nname="x"\n[project.scripts]\nserve = "x:main" # dev\n[tool.poe.tasks]\nlint.cmd = "ruff"\nlint.help = "a = b"\n"all tests" = ["a",\n "b = c"]\n_hidden = "x"\n[tool.poe.tasks.docs]\ncmd = "y"',
    ['uv run serve', 'uv run poe lint', "uv run poe 'all tests'", 'uv run poe docs'],
    { '.': ['uv.lock'] },
  ],
  [
    'the environments of hatch',
    pythonScripts,
    '[tool.hatch.envs.default.scripts]\ntest = "pytest"\n[tool.hatch.envs.docs.scripts]\nbuild = "mkdocs"',
    ['hatch run test', 'hatch run docs:build'],
  ],
  [
    'Python scripts in inline and dotted tables',
    pythonScripts,
    'project = { name = "x", scripts = { serve = "x:main" } }\ntool.poe.tasks.lint = "ruff"\ntool.pdm.scripts = { all = "y", _ = {} }\ntool.large = 12345678901234567890',
    ['uv run serve', 'uv run poe lint', 'pdm run all'],
    { '.': ['uv.lock'] },
  ],
  [
    'tasks between comments',
    denoScripts,
    '{ // "x": {\n "tasks": { "dev": "deno run http://a", /* } */ "ci": { "command": "a,}" }, }, }',
    ['deno task dev', 'deno task ci'],
  ],
  [
    'no scripts that run by themselves',
    composerScripts,
    '{"scripts":{"post-install-cmd":"x","test":["a","b"],"post-office":"y"}}',
    ['composer run --timeout=0 test', 'composer run --timeout=0 post-office'],
  ],
  [
    'the commands of a Go module',
    goScripts,
    '// a\nmodule example.org/tool/v2\n',
    ['go run .', 'go run ./cmd/ctl', 'go build ./...', 'go test ./...'],
    { '.': ['main.go'], cmd: ['ctl', 'README.md'] },
  ],
  [
    'tasks of a Gradle build with its wrapper',
    gradleScripts,
    'plugins { id \'application\' }\ntasks.register<Copy>("stage") {}\n  task deploy(type: Exec) {}',
    ['./gradlew run', './gradlew build', './gradlew test', './gradlew stage', './gradlew deploy'],
    { '.': ['gradlew'] },
  ],
  ['goals of Maven', mavenScripts, '<project/>', ['mvn package', 'mvn test']],
  [
    'a .NET program',
    dotnetScripts,
    '<Project Sdk="Microsoft.NET.Sdk.Web"></Project>',
    ['dotnet run', 'dotnet build'],
  ],
])('finds %s', async (_, source, text, expected, beside) => {
  // For cases without `beside` the argument is undefined, so the default of `commands` applies and
  // the folder is empty.
  expect(await commands(source, text, beside)).toEqual(expected)
})

test('finds the packages of a workspace, skips dependencies, and ignores broken files and links', async () => {
  // Each entry stands for one rule. `bad` has a number instead of a command and is dropped,
  // package b is broken JSON, and package c is valid JSON without an object. Package d is over 3
  // MB, well below the limit of 64 MB, so its script must still be found.
  const files = {
    'package.json': '{"name":"top","scripts":{"dev":"vite","say it\'s":"echo"}}',
    'pnpm-lock.yaml': '',
    'packages/a/package.json': '{"scripts":{"test":"vitest","bad":1}}',
    'packages/b/package.json': '{"scripts":',
    'packages/c/package.json': 'null',
    'packages/a/Makefile': 'x:\n',
    'packages/d/package.json': `{"scripts":{"-rf":"x"},"long":"${'x'.repeat(3 << 20)}"}`,
    'node_modules/x/package.json': '{"scripts":{"no":"no"}}',
    '.git/package.json': '{"scripts":{"no":"no"}}',
  }
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, name)), { recursive: true })
    writeFileSync(join(root, name), text)
  }
  // A search that follows links would come back to the top through `packages/loop` and find each
  // package again and again.
  symlinkSync(root, join(root, 'packages', 'loop'))
  const groups = await scanScripts(root, 'p1')
  // Folders come in the order of the search, and within a folder the order of `SOURCES` counts, so
  // package a has its node group before its make group. Both are labelled "a" after the folder,
  // because neither file gives a name. In `say it's` the quote is closed, an escaped apostrophe is
  // added and the quote is opened again.
  expect(groups.map(({ label, scripts }) => [label, scripts.map(({ command }) => command)])).toEqual([
    ['top', ['pnpm run dev', `pnpm run 'say it'\\''s'`]],
    ['a', ['pnpm run test']],
    ['a', ['make x']],
    ['d', ['pnpm run -- -rf']],
  ])
  // Groups and ids must be equal in a second scan, because `readGroup` finds the known scripts of
  // an unreadable file by the group's id.
  expect(groups).toEqual(await scanScripts(root, 'p1'))
  // The file is only half written, as it may be while somebody edits it.
  writeFileSync(join(root, 'packages/a/package.json'), '{"scripts":{"test":')
  // The earlier groups are passed as `known`, so package a keeps its script. Package b is just as
  // unreadable, but has no known group and stays absent.
  expect(await scanScripts(root, 'p1', groups)).toEqual(groups)
  // The scan below starts in this folder and needs a readable file again.
  writeFileSync(join(root, 'packages/a/package.json'), files['packages/a/package.json'])

  // This package is added as a project of its own. The package manager is still found in the folders above it.
  mkdirSync(join(root, '.git'), { recursive: true })
  // The first group is the node one, since the Makefile's group comes after it. `pnpm-lock.yaml`
  // lies two folders above the scanned one.
  const [own] = await scanScripts(join(root, 'packages', 'a'), 'p2')
  expect(own).toMatchObject({ packageManager: 'pnpm', scripts: [{ command: 'pnpm run test' }] })
})

test('finds how the programs of a Java build with several parts are started', async () => {
  // Several files mention a plugin without being a program that can be started: `libs/core` only
  // has a Spring Boot dependency, and `phone` is an Android app whose comment and id contain
  // "application". In `cli` the plugin is a bare word after a comment with the same word.
  const files = {
    'shop/settings.gradle': 'include "app", "libs:core", "phone"',
    'shop/gradlew': '',
    'shop/app/build.gradle': "plugins { id 'application' }",
    'shop/libs/build.gradle': '',
    'shop/libs/core/build.gradle': "dependencies { api 'org.springframework.boot:spring-boot-starter' }",
    'shop/libs/web/build.gradle.kts': 'plugins { id("org.springframework.boot") }',
    'shop/cli/build.gradle.kts': 'plugins {\n    // Adds support for an application.\n    application\n}\n',
    'shop/phone/build.gradle':
      "plugins { id 'com.android.application' }\n// See https://x.org/build/application-id.html\napplicationId = 'a'",
    'bank/pom.xml': '<project><artifactId>bank</artifactId></project>',
    'bank/core/pom.xml': '<project><artifactId>core</artifactId></project>',
    'bank/web/pom.xml':
      '<project><artifactId>web</artifactId><plugin>spring-boot-maven-plugin</plugin></project>',
  }
  const folder = join(root, 'java')
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    writeFileSync(join(folder, name), text)
  }
  const groups = await scanScripts(folder, 'p1')
  // Folders nearer to the top come first: `bank` and `shop`, then `bank/web`, `shop/app` and
  // `shop/cli`, then `shop/libs/web`. The wrapper lies in `shop`, so the path to it gets one "../"
  // per level, two for `libs/web`. Parts without a program of their own have no group.
  expect(groups.map(({ label, scripts }) => [label, scripts.map(({ command }) => command)])).toEqual([
    ['bank', ['mvn package', 'mvn test']],
    ['shop', ['./gradlew build', './gradlew test']],
    ['web', ['mvn spring-boot:run']],
    ['app', ['../gradlew run']],
    ['cli', ['../gradlew run']],
    ['web', ['../../gradlew bootRun']],
  ])
})

test('reports a file that is too large to be read', async () => {
  const file = join(root, 'huge', 'package.json')
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, '{"scripts":{"dev":"vite"}}')
  // Extends the file with zero bytes to 1 MB above the limit, without having to build such a text
  // in memory.
  truncateSync(file, 65 * 1024 * 1024)
  const problems: string[] = []
  expect(await scanScripts(dirname(file), 'p1', [], text => problems.push(text))).toEqual([])
  // The empty list alone wouldn't show that the size was the reason, because unreadable files give
  // no group either. The message does.
  expect(problems).toEqual([`${file} is larger than 64 MB, so its scripts are not listed.`])
})

// Windows has neither `/dev/zero` nor `mkfifo`.
test.runIf(process.platform !== 'win32')('ignores endless files and pipes without a writer', async () => {
  const folder = join(root, 'hostile')
  mkdirSync(folder)
  for (const name of ['package.json', 'Makefile', 'Cargo.toml', 'go.mod', 'deno.json'])
    symlinkSync('/dev/zero', join(folder, name))
  // Adds named pipes. Opening a pipe blocks, and so many would block all file operations of Node.js.
  for (const name of ['pom.xml', 'justfile', 'composer.json', 'build.gradle', 'pyproject.toml'])
    execFileSync('mkfifo', [join(folder, name)])
  // If one of these files were opened and read like a plain one, the scan wouldn't end and the
  // test would run into its time limit.
  expect(await scanScripts(folder, 'p1')).toEqual([])
})

test('fails for a missing folder instead of finding nothing', async () => {
  // The rejection lets a caller tell a missing project from one without scripts. Without `await`,
  // the test would end before the promise is settled.
  await expect(scanScripts(join(root, 'gone'), 'p1')).rejects.toThrow('ENOENT')
})
