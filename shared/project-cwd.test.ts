import { expect, test } from 'vitest'
import { resolveProjectCwd, toProjectRelativeCwd } from './project-cwd.ts'

test.each([
  ['/home/u/app', '', '/home/u/app'],
  ['/home/u/app', './packages//web/', '/home/u/app/packages/web'],
  ['/home/u/app', 'src/../etc', null],
  ['/home/u/app', '/etc', null],
  ['C:\\work\\app', 'pkg/a', 'C:\\work\\app\\pkg\\a'],
  ['C:\\work\\app', 'D:x', null],
  ['/', 'srv', '/srv'],
])('in %s, "%s" is %s', (project, text, folder) => {
  expect(resolveProjectCwd(project, text)).toBe(folder)
})
test.each([
  ['/home/u/app', '/home/u/app/', ''],
  ['/home/u/app', '/home/u/app/src/ui', 'src/ui'],
  ['/home/u/app', '/home/u/app-old', null],
  ['/home/u/app', '/home/u/app/../other', null],
  ['C:\\work', 'C:\\work\\a\\b', 'a/b'],
  ['/', '/srv', 'srv'],
])('from %s, %s is written "%s"', (project, folder, text) => {
  expect(toProjectRelativeCwd(project, folder)).toBe(text)
})
