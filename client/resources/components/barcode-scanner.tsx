import './barcode-scanner.css';
import { NativeSelect } from '@mantine/core';
import { useEffect, useRef, useState } from 'react';
import { prepareZXingModule, type ReadResult, readBarcodes } from 'zxing-wasm/reader';
import reader from 'zxing-wasm/reader/zxing_reader.wasm?url';

// Without it the reader would fetch its program from the internet.
prepareZXingModule({ overrides: { locateFile: () => reader } });

interface BarcodeScannerProps {
  readonly width?: number;
  readonly height?: number;
  readonly onCode: (code: string) => void;
}

/** Outlines what was found in the frame: a code read in blue, with a red line across it, anything else in green. */
function outline(context: CanvasRenderingContext2D, { isValid, position }: ReadResult): void {
  const { topLeft, topRight, bottomRight, bottomLeft } = position;
  const draw = (colour: string, width: number, points: readonly { readonly x: number; readonly y: number }[]) => {
    context.beginPath();
    for (const { x, y } of points) context.lineTo(x, y);
    context.closePath();
    Object.assign(context, { strokeStyle: colour, lineWidth: width });
    context.stroke();
  };
  const middle = (one: typeof topLeft, other: typeof topLeft) => ({ x: (one.x + other.x) / 2, y: (one.y + other.y) / 2 });
  draw(isValid ? 'blue' : 'green', 2, [topLeft, topRight, bottomRight, bottomLeft]);
  if (isValid) draw('red', 3, [middle(topLeft, bottomLeft), middle(topRight, bottomRight)]);
}

/** Looks for a code in one frame after the other, each shown on the canvas, until there is one or `signal` ends it. */
async function readFrames(video: HTMLVideoElement, canvas: HTMLCanvasElement, signal: AbortSignal): Promise<string | undefined> {
  const context = canvas.getContext('2d', { willReadFrequently: true }) as CanvasRenderingContext2D;
  while (!signal.aborted) {
    await new Promise((shown) => video.requestVideoFrameCallback(shown));
    Object.assign(canvas, { width: video.videoWidth, height: video.videoHeight });
    context.drawImage(video, 0, 0);
    const frame = context.getImageData(0, 0, canvas.width, canvas.height);
    const found = await readBarcodes(frame, { formats: ['ITF', 'Code128', 'QRCode'], returnErrors: true });
    for (const result of found) outline(context, result);
    const code = found.find(({ isValid, text }) => isValid && text);
    if (code) return code.text;
  }
}

/** Reads bar codes and QR codes with a camera, which is on only until a code was read. */
export function BarcodeScanner({ width = 640, height = 480, onCode }: BarcodeScannerProps) {
  const [cameras, setCameras] = useState<readonly MediaDeviceInfo[]>();
  const [source, setSource] = useState('');
  const [hasFailed, setFailed] = useState(false);
  const canvas = useRef<HTMLCanvasElement>(null);
  const tell = useRef(onCode);
  tell.current = onCode;

  useEffect(() => {
    // Pages that came over an open connection have no cameras.
    const listing = navigator.mediaDevices?.enumerateDevices() ?? Promise.resolve([]);
    void listing.then((devices) => {
      const found = devices.filter(({ kind }) => kind === 'videoinput');
      setCameras(found);
      if (found.length === 1) setSource(found[0]?.deviceId ?? '');
    });
  }, []);

  useEffect(() => {
    if (!source) return;
    const reading = new AbortController();
    const { signal } = reading;
    const video = Object.assign(document.createElement('video'), { muted: true }); // only a silent film starts by itself
    const stop = () => {
      for (const track of (video.srcObject as MediaStream | null)?.getTracks() ?? []) track.stop();
    };
    const read = async () => {
      const wanted = { width, height, facingMode: 'environment', aspectRatio: { min: 1, max: 2 } };
      video.srcObject = await navigator.mediaDevices.getUserMedia({ video: { ...wanted, deviceId: { exact: source } } });
      if (signal.aborted || !canvas.current) return;
      await video.play();
      const code = await readFrames(video, canvas.current, signal);
      if (code && !signal.aborted) tell.current(code);
    };
    setFailed(false);
    read()
      .catch((error) => {
        if (signal.aborted) return;
        console.warn('the camera can not be read', error);
        setFailed(true);
      })
      .finally(stop);
    return () => {
      reading.abort();
      stop();
    };
  }, [source, width, height]);

  const problem = cameras?.length === 0 ? 'Kamera sa nenašla.' : hasFailed && 'Kamera nie je dostupná.';
  return (
    <div className="barcode-scanner" style={{ width }}>
      <canvas ref={canvas} width={width} height={height} />
      <p role="status">{problem}</p>
      <NativeSelect
        label="Zdroj videosignálu"
        disabled={!cameras?.length}
        data={[{ value: '', label: '', disabled: true }, ...(cameras ?? []).map(({ deviceId, label }) => ({ value: deviceId, label }))]}
        value={source}
        onChange={({ currentTarget }) => setSource(currentTarget.value)}
      />
    </div>
  );
}
