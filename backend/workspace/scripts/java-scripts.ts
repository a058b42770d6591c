import { join, relative } from 'node:path'
import { programHere } from '@system/shells.ts'
import { type FoundScript, namedScripts, type ScriptSource, type SourceFolder } from './script-source.ts'

/** Returns the nearest folder that contains one of the files: this one or one above it. */
function findUpwards(folder: SourceFolder | null, files: RegExp): SourceFolder | null {
  for (let place = folder; place; place = place.above)
    if ([...place.names].some(name => files.test(name))) return place
  return null
}
/** The top folder of a build also builds its parts. So only what starts a program is listed for a part. */
const isPart = (folder: SourceFolder, topFile: RegExp) =>
  folder.relative !== '' && findUpwards(folder.above, topFile) !== null

/** Returns the program that runs a build: the wrapper in the build's top folder, if there is one. */
function findRunner(folder: SourceFolder, wrapper: string, installed: string): string {
  const top = findUpwards(folder, new RegExp(`^${wrapper}$`))
  if (!top) return installed
  return top === folder ? programHere(wrapper) : join(relative(folder.path, top.path), wrapper)
}

export const gradleScripts: ScriptSource = {
  type: 'gradle',
  files: ['build.gradle.kts', 'build.gradle', 'settings.gradle.kts', 'settings.gradle'],
  read(text, folder) {
    const starts = [
      // Libraries name Spring Boot only as a dependency, followed by a colon.
      ...(/org\.springframework\.boot["']/.test(text) ? ['bootRun'] : []),
      // Only the plugin's name or its settings. Builds for Android have the word in other names and in comments.
      ...(/["']application["']|(?:^|[{;])\s*application\s*(?:[{};]|$)/m.test(text) ? ['run'] : []),
    ]
    const own = [...text.matchAll(/^\s*(?:task\s+|tasks\.(?:register|create)(?:<\w+>)?\(\s*["'])([\w-]+)/gm)]
    const others = isPart(folder, /^settings\.gradle(\.kts)?$/)
      ? []
      : ['build', 'test', ...own.map(([, name]) => name!)]
    return {
      scripts: namedScripts(findRunner(folder, 'gradlew', 'gradle'), new Set([...starts, ...others])),
    }
  },
}

export const mavenScripts: ScriptSource = {
  type: 'maven',
  files: ['pom.xml'],
  read(text, folder) {
    const runner = findRunner(folder, 'mvnw', 'mvn')
    const goals: FoundScript[] = isPart(folder, /^pom\.xml$/) ? [] : namedScripts(runner, ['package', 'test'])
    if (text.includes('spring-boot-maven-plugin'))
      goals.unshift({ name: 'run', command: `${runner} spring-boot:run` })
    const ownText = text.replace(/<parent>[^]*?<\/parent>/, '')
    return { label: /<artifactId>\s*([^<\s]+)/.exec(ownText)?.[1], scripts: goals }
  },
}
