/*
 * Drives the window with a Makefile target and with an agent, and checks the programs that both
 * start. What they do is read from the terminal, from a log in the project, and from the list of
 * opened pages beside the project, which outlives the stop.
 */
import { existsSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { page, project, prompt, said } from '../support/ai-pane.ts'

// At the end of each test, the window's end also fails if a program of the person was ended with it.

/** Pages that were opened with the person's browser. */
function opened(): string[] {
  const list = join(dirname(project), '.opened')
  return existsSync(list) ? readFileSync(list, 'utf8').trim().split('\n') : []
}

test("the person's programs are found everywhere, take nothing from `npm start`, and outlive a stop", async () => {
  // Make turns `$$` into one dollar sign, so the shell gets `$EDITOR`. The `sleep 600` leaves
  // something running for the later stop.
  const tell = 'own-tool; which vitest; env | grep -c ^npm_ ; echo "editor:$$EDITOR"; umask'
  writeFileSync(join(project, 'Makefile'), `hello:\n\t@xdg-open script.html & ${tell}; sleep 600\n`)
  await page.getByRole('treeitem', { name: 'hello' }).click()
  await page.keyboard.press('Control+Enter')
  const output = page.getByRole('region', { name: 'hello', exact: true }).locator('.xterm-rows')
  await expect.poll(() => output.innerText()).toMatch(/own tool\s+0\s+editor:\s+0027\s/)
  await expect.poll(opened).toEqual(['script.html'])
  await page.keyboard.press('Control+.')
  await page
    .getByRole('treeitem', { name: 'hello' })
    .getByRole('img', { name: 'Running' })
    .waitFor({ state: 'detached' })
})

test('the browser that an agent has opened stays open when the agent ends', async () => {
  await prompt().fill('serve own-tool; xdg-open agent.html')
  await prompt().press('Enter')
  await said('It runs.').waitFor()
  await expect.poll(opened).toEqual(['agent.html'])
  const log = join(project, 'server.log')
  expect(readFileSync(log, 'utf8')).toBe('own tool\n')
  // A new file usually asks for 666, and the umask 027 takes bits away from that: 666 becomes 640.
  expect((statSync(log).mode & 0o777).toString(8)).toBe('640')
})
