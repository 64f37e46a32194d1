export { type BindingName, default, type KeyBinding, kbdFull } from 'shared/hotkeyMap';
