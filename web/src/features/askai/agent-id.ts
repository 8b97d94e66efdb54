import { settings } from '@/core/settings'

/** The assistant's id on the agent platform. Without one there is no panel, no button and no shortcut. */
export const ASK_AI_AGENT_ID = settings.agentId
