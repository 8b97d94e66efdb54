/** The widget's styles, isolated from the page's by the shadow root. */
export const widgetStyles = `
:host { all: initial; }
* { box-sizing: border-box; }
.widget {
  position: fixed; bottom: 20px; right: 20px; max-width: calc(100vw - 40px); max-height: calc(100vh - 40px);
  display: flex; flex-direction: column; align-items: flex-end; gap: 8px;
  font: 500 14px/20px Inter, system-ui, sans-serif; color: #17302d; user-select: none; -webkit-user-select: none;
}
.widget[hidden] { display: none; }
.pill, .panel {
  background: #fff; border: 1px solid #d5dfdd; box-shadow: 0 8px 24px rgb(15 40 36 / 16%), 0 1px 3px rgb(15 40 36 / 12%);
}
.pill {
  display: flex; align-items: center; gap: 8px; min-height: 52px; padding: 7px 8px 7px 16px; border-radius: 26px;
  cursor: grab; touch-action: none;
}
.pill:active { cursor: grabbing; }
.pill.vertical { flex-direction: column; padding: 16px 8px 8px; }
.pill .text { padding-right: 8px; }
.waveform { display: block; fill: #0b6b72; }
.paused .waveform { fill: #7a8b88; }
.time { min-width: 44px; padding: 0 4px; text-align: center; font-size: 15px; font-variant-numeric: tabular-nums; }
.paused .time { color: #5b6d6a; }
button {
  flex: none; font: inherit; color: inherit; border: 0; background: none; cursor: pointer; border-radius: 18px;
}
button:focus-visible { outline: 2px solid #0b6b72; outline-offset: 2px; }
.round { width: 36px; height: 36px; display: grid; place-items: center; background: #eaf1f0; }
.round:hover { background: #d9e6e4; }
.round.end { background: #c0362c; color: #fff; }
.round.end:hover { background: #a52b22; }
.quiet { background: none; color: #5b6d6a; }
.action { height: 36px; padding: 0 14px; background: #0b6b72; color: #fff; }
.action:hover { background: #095b61; }
.icon, .icon svg { display: block; }
.icon.check { color: #0b6b72; }
.icon.warning { color: #c0362c; }
.spinner {
  width: 20px; height: 20px; border-radius: 50%; border: 2.5px solid #d5dfdd; border-top-color: #0b6b72;
  animation: turn 0.9s linear infinite;
}
@keyframes turn { to { transform: rotate(1turn); } }
.message {
  max-width: 260px; display: -webkit-box; -webkit-box-orient: vertical; -webkit-line-clamp: 2; overflow: hidden;
}
.panel { width: 340px; max-width: 100%; min-height: 0; border-radius: 14px; overflow: hidden; display: flex; flex-direction: column; }
.bar { flex: none; height: 18px; display: grid; place-items: center; cursor: grab; touch-action: none; }
.bar::after { content: ''; width: 36px; height: 4px; border-radius: 2px; background: #c6d2d0; }
.tabs { flex: none; display: flex; gap: 4px; padding: 0 12px; border-bottom: 1px solid #e3eae9; }
.tabs button { padding: 6px 8px 8px; border-radius: 6px 6px 0 0; color: #5b6d6a; border-bottom: 2px solid transparent; }
.tabs button[aria-selected='true'] { color: #095b61; border-bottom-color: #0b6b72; }
.tabs button:focus-visible { outline-offset: -2px; }
.body {
  max-height: 200px; overflow: auto; padding: 12px 16px 16px; font-weight: 400; line-height: 21px; cursor: auto;
  user-select: text; -webkit-user-select: text; overflow-wrap: anywhere;
}
/* One height for both tabs, or they would move away from the pointer. */
.tabs ~ .body { height: 200px; }
.body:focus-visible { outline: 2px solid #0b6b72; outline-offset: -2px; }
.transcript { white-space: pre-wrap; }
.body :is(h1, h2, h3, h4) { margin: 14px 0 4px; font-size: 14px; line-height: 20px; font-weight: 650; }
.body :is(p, ul, ol, table, pre) { margin: 0 0 8px; }
.body > :first-child { margin-top: 0; }
.body :is(ul, ol) { padding-left: 20px; }
.body table { border-collapse: collapse; }
.body :is(th, td) { padding: 4px 8px; border: 1px solid #d5dfdd; text-align: left; }
.body pre { white-space: pre-wrap; }
`
