// Shared by the pages that replace Google's.

export function html(text: string): string {
  return text.replace(/[&<>"']/g, character => `&#${character.charCodeAt(0)};`)
}

export const STYLE = `
  :root { color-scheme: light dark; word-break: keep-all;
    --ground: light-dark(#f7f4ee, #1e1b17); --sheet: light-dark(#fefcf8, #2b2721);
    --ink: light-dark(#29251d, #eee8db); --ink-3: light-dark(#6b6355, #a79e8c);
    --rule: light-dark(#29251d1f, #eee8db1f); --rule-2: light-dark(#29251d42, #eee8db45);
    --pen: light-dark(#2f4a6b, #9db6d2); --on-pen: light-dark(#fdfbf6, #16202c); }
  body { margin: 0; background: var(--ground); color: var(--ink);
    font: 14px/22px "Pretendard Variable", Pretendard, "Apple SD Gothic Neo", "Malgun Gothic", system-ui, sans-serif; }
  main { box-sizing: border-box; width: min(400px, 100vw - 32px); margin: min(12vh, 80px) auto 32px; padding: 28px 24px 16px;
    background: var(--sheet); border: 1px solid var(--rule); border-radius: 3px; }
  h1 { margin: 0 0 8px; font: 700 20px/28px "Gowun Batang", "Nanum Myeongjo", AppleMyungjo, Batang, serif; }
  p { margin: 0 0 16px; }
  [lang=en] { color: var(--ink-3); font-size: 12px; }
  button, input { font: inherit; color: inherit; }
  button { cursor: pointer; border-radius: 5px; }
  :focus-visible { outline: 2px solid var(--pen); outline-offset: 2px; }
  .account { display: block; width: 100%; padding: 10px 0; text-align: start; background: none;
    border: 0; border-top: 1px solid var(--rule); border-radius: 0; color: var(--ink-3); }
  .account b { display: block; font-weight: 600; color: var(--ink); }
  .account:hover { background: var(--rule); }
  .new { display: grid; gap: 12px; padding-top: 16px; border-top: 1px solid var(--rule-2); }
  label { display: grid; gap: 4px; font-size: 12px; }
  input { padding: 4px 8px; font-size: 14px; background: var(--ground); border: 1px solid var(--rule-2); border-radius: 5px; }
  .go { padding: 6px 12px; background: var(--pen); color: var(--on-pen); border: 0; }
  .go [lang=en] { color: inherit; opacity: .8; }
  .cancel { margin-top: 8px; padding: 6px 0; background: none; border: 0; }
`
