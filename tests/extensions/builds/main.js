const get = async (accountId, path) => {
  const { status, text } = await orvo.fetch({ url: `https://ci.example${path}`, accountId }) // Orvo adds the token
  if (status !== 200) throw new Error(`ci.example answered ${status}`)
  return JSON.parse(text)
}
export const lookups = {
  jobs: async ({ values }) =>
    (await get(values.accountId, '/jobs')).map(({ name }) => ({ id: name, label: name })),
}
const rowOf = async ({ linkId, accountId, externalId }) => {
  const builds = await get(accountId, `/jobs/${encodeURIComponent(externalId)}`)
  const runs = builds.map(({ number, state, url, at }) => ({
    runId: `${number}`,
    title: `#${number}`,
    status: state,
    url,
    createdAtMs: at,
  }))
  return { linkId, label: externalId, runs }
}
export const pipelines = { ci: ({ links }) => Promise.all(links.map(rowOf)) }
export const schedules = {
  poll: async ({ links }) => {
    for (const {
      linkId,
      label,
      runs: [run],
    } of await pipelines.ci({ links }))
      if (run?.status === 'failed')
        await orvo.emit({
          kind: 'broken',
          id: `${linkId}:${run.runId}`,
          urgency: 'needsYou',
          title: `${label} ${run.title} is broken`,
        })
  },
}
