import { readCommand } from '#libs/command';

// Any site could show this page unseen in a frame and so give commands in the user's name.
if (window.top !== window.self) throw new Error('the command page works in no frame');

const channel = new BroadcastChannel('vesk-cmd');
channel.postMessage(readCommand(location.search));
channel.close();
window.close();
