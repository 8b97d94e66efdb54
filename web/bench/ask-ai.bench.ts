export { default } from './ask-ai-scenes'
