/** Shows the medium that the page's address names: "?type=image&url=…". */
const ELEMENTS = { image: 'img', audio: 'audio', video: 'video' } as const;

const query = new URLSearchParams(location.search);
const type = query.get('type') ?? '';
if (Object.hasOwn(ELEMENTS, type)) {
  const element = document.createElement(ELEMENTS[type as keyof typeof ELEMENTS]);
  element.src = query.get('url') ?? '';
  if (element instanceof HTMLMediaElement) element.controls = true;
  else element.onclick = () => element.classList.toggle('full');
  document.body.append(element);
}
