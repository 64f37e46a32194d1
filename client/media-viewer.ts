import 'shared/censored.css';

/** Shows the medium that the page's address names: "?type=image&url=…". */
const ELEMENTS = { image: 'img', audio: 'audio', video: 'video' } as const;

/** The host calls it around a picture for the support. */
const qvDoingScreenshot = (isTaken: unknown): void => void document.body.classList.toggle('gdpr-safe', isTaken === true);
Object.assign(window, { qvDoingScreenshot });

const query = new URLSearchParams(location.search);
const type = query.get('type') ?? '';
if (Object.hasOwn(ELEMENTS, type)) {
  const element = document.createElement(ELEMENTS[type as keyof typeof ELEMENTS]);
  element.src = query.get('url') ?? '';
  if (element instanceof HTMLMediaElement) element.controls = true;
  else element.onclick = () => element.classList.toggle('full');
  document.body.append(element);
  const caption = document.createElement('p');
  caption.textContent = window.name.split('|').slice(2).join('|');
  if (caption.textContent) document.body.append(caption);
}
