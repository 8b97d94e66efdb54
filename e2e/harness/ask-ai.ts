import type { Page } from 'playwright-core'
import { onTestFinished } from 'vitest'
import { AgentPlatform } from '@services/agent/index.ts'
import { services as allServices } from '@services/all.ts'
import { openApp } from './app.ts'
import { startTestServices, type ProgramOptions } from './program.ts'
import { workspaceOf } from './workspace.ts'

/** The controls of the Ask AI panel. */
export function askAiOf(page: Page) {
  const panel = page.getByRole('complementary', { name: 'Ask AI' })
  const composer = panel.getByRole('textbox', { name: 'Ask AI' })
  const button = (name: string) => panel.getByRole('button', { name, exact: true })
  const user = panel.locator('[data-slot=ask-ai-question]')
  return {
    panel,
    composer,
    button,
    questions: () => user.allInnerTexts(),
    answers: () => panel.locator('.ask-ai-answer').allInnerTexts(),
    /** Opens the panel, and waits until its chat is connected. */
    open: async () => {
      await workspaceOf(page).press('Ask AI')
      await panel.locator('[data-connected=true]').waitFor()
    },
    ask: async (question: string) => {
      await composer.fill(question)
      await composer.press('Enter')
    },
  }
}

/** Opens the application on the latest sample session's note. `agent.replyWith` scripts the assistant's replies. */
export async function openAppWithAssistant(options: ProgramOptions = {}) {
  const list = allServices()
  const agent = list.find((service) => service instanceof AgentPlatform)!
  // The host adds the doctor's token to this request, except at the stand-in's address
  const exchange = agent.credentials.exchange.bind(agent.credentials)
  agent.credentials.exchange = (token) => exchange(token || 'access')
  const services = await startTestServices(list)
  onTestFinished(() => services.close())
  const app = await openApp({ ...options, services })
  await workspaceOf(app.page).note.waitFor()
  return { ...app, agent, askAi: askAiOf(app.page) }
}
