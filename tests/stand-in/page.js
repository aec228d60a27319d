const button = document.querySelector('button')
const memo = document.querySelector('input')
button.onclick = () => {
  button.textContent = String(Number(button.textContent) + 1)
}
memo.value = localStorage.getItem('memo') ?? ''
memo.oninput = () => localStorage.setItem('memo', memo.value)

window.seen = []
for (const name of ['focus', 'blur']) addEventListener(name, () => window.seen.push(name))
