/*
 * Times the opening of a page of 500 templates, and each key of a search in it. The templates are
 * put in the query cache and the store before the page mounts. The search is typed and then
 * deleted with the same timer, so both directions count in one median and one worst time.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { createElement } from 'react'
import { createRoot } from 'react-dom/client'
import { MemoryRouter } from 'react-router'
import { useAppStore } from '@/core/store'
import '@/core/ui/theme/theme.css'
import { allTemplatesQueryKey } from '@/features/templates'
import { TemplatesPage } from '@/features/templates/pages'
import type { Bench } from './bench'
import { afterPaint, median, timeRow, timeToNextPaint, timeTyping } from './timing'

const kinds = ['Cardiology review', 'Diabetes follow-up', 'Knee examination', 'Well-child visit']

async function run() {
  // 42 characters, 250 times: 10,500 for each template.
  const desc = '## History\nSymptoms since the last visit.\n'.repeat(250)
  const templates = Array.from({ length: 500 }, (_, index) => ({
    id: `t${index}`,
    title: `${kinds[index % kinds.length]} ${index}`,
    desc,
  }))
  const client = new QueryClient()
  // Must precede the render, so that the list is in the cache when the page mounts.
  client.setQueryData(allTemplatesQueryKey(), templates)
  useAppStore.getState().setUserSelectedTemplatesList(templates.map(({ id, title }) => ({ id, name: title })))

  const container = document.body.appendChild(document.createElement('div'))
  const opened = performance.now()
  createRoot(container).render(
    createElement(
      QueryClientProvider,
      { client },
      createElement(MemoryRouter, {}, createElement(TemplatesPage)),
    ),
  )
  while (!container.querySelector('ul li')) await afterPaint()
  const openMs = performance.now() - opened

  container.querySelector('input')!.focus()
  // Typing a search and deleting it again, so that cards both leave and come back.
  const search = 'knee examination 42'
  // 19 letters here and 19 deletions below give 38 times. `Knee examination 42` is among the
  // titles, as 42 % 4 is 2.
  const keyMs = await timeTyping(search, timeToNextPaint)
  for (let left = search.length; left > 0; left--)
    keyMs.push(await timeToNextPaint(() => document.execCommand('delete')))
  return [
    timeRow('open the page', openMs),
    timeRow('key in the search to paint, median', median(keyMs)),
    timeRow('key in the search to paint, worst', Math.max(...keyMs), 50),
  ]
}

export default { title: '500 templates with 10 kB of instructions each', run } satisfies Bench
