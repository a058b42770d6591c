// `npm run bench`: prints speed and size of the application, each beside a value for comparison. Nothing here fails: the figures
// are for people.
import { readdirSync } from 'node:fs'
import { build } from './build.mjs'
import { installPackages } from './install.mjs'

await installPackages()
await build()
// What the network brings would change the figures.
process.env.ORVO_AGENT_REGISTRY = 'data:application/json,{"agents":[]}'
const only = process.argv[2]
const folder = new URL('./bench/', import.meta.url)
for (const file of readdirSync(folder).toSorted()) {
  if (only && !file.includes(only)) continue
  const { title, measure } = await import(new URL(file, folder).href)
  console.log(`\n${title}`)
  for (const [what, figure] of await measure()) console.log(`  ${what.padEnd(58)} ${figure}`)
}
process.exit()
