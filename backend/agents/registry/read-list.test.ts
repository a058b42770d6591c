/*
 * Checks what `readList` makes of entries in the public list: which it drops, which ways to start
 * an agent it keeps, and how it fixes versions and addresses. `packaged` and `archived` build an
 * entry that would be accepted, a test spoils one part of it, and `read` wraps the entries in a
 * list that comes from `HOME`. `updateSwitches` is called directly, since it isn't part of
 * `readList`.
 */
import { expect, test } from 'vitest'
import { readList, updateSwitches } from './read-list.ts'

const HOME = 'https://agents.example/v1/list.json'
/**
 * Must give the same key as `SYSTEM` in `read-list.ts`, or the archives here would count as those
 * of another system.
 */
const system = `${{ darwin: 'darwin', win32: 'windows' }[process.platform as string] ?? 'linux'}-${process.arch === 'arm64' ? 'aarch64' : 'x86_64'}`
const agent = { id: 'ada', name: 'Ada', version: '1.2.0' }
/**
 * `change` comes last, so it replaces the valid address or command.
 */
const archived = (change: object) => ({
  ...agent,
  distribution: { binary: { [system]: { archive: 'https://ada.example/ada.zip', cmd: './ada', ...change } } },
})
const packaged = (name: string) => ({ ...agent, distribution: { npx: { package: name } } })
const read = (...agents: unknown[]) => readList(JSON.stringify({ version: '1', agents }), HOME)

// A missing version or `latest` becomes the entry's own 1.2.0, while a given number stays. The
// `==` of Python packages is turned into `@`.
test.each([
  ['@ada/ada@1.1.0', '@ada/ada@1.1.0'],
  ['ada-cli', 'ada-cli@1.2.0'],
  ['ada-cli@latest', 'ada-cli@1.2.0'],
  ['ada[acp]==2.0', 'ada[acp]@2.0'],
])('the package %s is started in one version', (given, expected) => {
  expect(read(packaged(given))[0]!.ways).toMatchObject([{ kind: 'npx', package: expected, args: [] }])
})

test.each<[string, object]>([
  ['an id that is a path', { ...packaged('ada'), id: '../ada' }],
  ['a version that is a path', { ...packaged('ada'), version: '../../1' }],
  ['a package that is an address', packaged('https://ada.example/ada.tgz')],
  ['a package that is an option', packaged('--call=rm')],
  ['a package in a repository', packaged('github:ada/ada')],
  ['a program outside of the archive', archived({ cmd: './bin/../../sh' })],
  ['a program with a full path', archived({ cmd: '/bin/sh' })],
  ['a checksum that is none', archived({ sha256: 'none' })],
  ['an archive by an open connection', archived({ archive: 'http://ada.example/ada.zip' })],
  ['an archive of this computer', archived({ archive: 'file:///etc/passwd' })],
  ['no way to start', { ...agent, distribution: {} }],
  ['no name', { ...packaged('ada'), name: ' ' }],
])('an entry with %s is left out, and the others stay', (_, entry) => {
  // The valid neighbour also shows that a relative icon is resolved against `HOME` and that a mail
  // address is cut from an author.
  const other = { ...packaged('bob'), id: 'bob', authors: ['Bob <bob@example.com>'], icon: 'bob.svg' }
  expect(read(null, entry, other)).toMatchObject([
    { id: 'bob', authors: ['Bob'], iconAddress: 'https://agents.example/v1/bob.svg' },
  ])
})

test.each<[string, object]>([
  ['a program outside of the archive', { binary: { [system]: { archive: 'a.zip', cmd: '../sh' } } }],
  ['archives that are no list', { binary: 'a.zip' }],
  ['a package that is an option', { uvx: { package: '--with=ada' } }],
])('%s hides no other way to start the agent', (_, others) => {
  // Each way is parsed by itself, so a bad one is dropped without the entry.
  const distribution = { npx: { package: 'ada' }, ...others }
  expect(read({ ...agent, distribution })[0]!.ways).toMatchObject([{ kind: 'npx' }])
})

test('only switches for updates are taken from the variables of an entry', () => {
  const wanted = {
    AUGMENT_DISABLE_AUTO_UPDATE: '1',
    FACTORY_DROID_AUTO_UPDATE_ENABLED: 'false',
  }
  // `PATH` has a permitted value but not the name, and `ADA_AUTO_UPDATE_URL` has the name but not
  // the value. Both must fit.
  const others = {
    NODE_OPTIONS: '--require=./harm.js',
    npm_config_registry: 'https://harm.example',
    NPM_CONFIG_STRICT_SSL: 'false',
    LD_PRELOAD: './harm.so',
    PATH: '1',
    ADA_AUTO_UPDATE_URL: 'https://harm.example',
  }
  expect(updateSwitches({ ...wanted, ...others })).toEqual(wanted)
})

test('an agent for other systems only has no way to start here', () => {
  const distribution = { binary: { 'plan9-mips': { archive: 'https://ada.example/ada.zip', cmd: 'ada' } } }
  // The entry stays, unlike one with an empty `distribution`, because it names an archive for some
  // other system.
  expect(read({ ...agent, distribution })).toMatchObject([{ id: 'ada', ways: [] }])
})
