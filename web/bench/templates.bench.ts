import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { createElement } from 'react'
import { createRoot } from 'react-dom/client'
import { MemoryRouter } from 'react-router'
import { useAppStore } from '@/core/store'
import '@/core/ui/theme/theme.css'
import { allTemplatesQueryKey } from '@/features/templates'
import { TemplatesPage } from '@/features/templates/pages'
import type { Bench } from './bench'

const painted = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
const kinds = ['Cardiology review', 'Diabetes follow-up', 'Knee examination', 'Well-child visit']

async function run() {
  const desc = '## History\nSymptoms since the last visit.\n'.repeat(250)
  const templates = Array.from({ length: 500 }, (_, index) => ({
    id: `t${index}`,
    title: `${kinds[index % kinds.length]} ${index}`,
    desc,
  }))
  const client = new QueryClient()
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
  while (!container.querySelector('ul li')) await painted()
  const openMs = performance.now() - opened

  container.querySelector('input')!.focus()
  const keyMs: number[] = []
  // Typing a search and deleting it again, so that cards both leave and come back.
  for (const key of [...'knee examination 42'.split(''), ...Array<string>(19).fill('')]) {
    await painted()
    const start = performance.now()
    document.execCommand(key ? 'insertText' : 'delete', false, key)
    await painted()
    keyMs.push(performance.now() - start)
  }
  keyMs.sort((a, b) => a - b)
  return [
    { what: 'open the page', measured: `${openMs.toFixed(0)} ms` },
    { what: 'key in the search to paint, median', measured: `${keyMs[keyMs.length >> 1]!.toFixed(0)} ms` },
    {
      what: 'key in the search to paint, worst',
      measured: `${keyMs.at(-1)!.toFixed(0)} ms`,
      target: 'under 50 ms',
    },
  ]
}

export default { title: '500 templates with 10 kB of instructions each', run } satisfies Bench
