// Pictures for the assistant's models. The program takes three of them at once, of 2 MB each.
export interface Picture {
    media_type: string;
    data: string;
}

const most = 3;
const mostCharacters = 2 * 1024 * 1024 * (4 / 3); // in Base64

export const pictureUrl = ({ media_type, data }: Picture) => `data:${media_type};base64,${data}`;

function pictureFrom(url: string): Picture {
    const [, media_type = "", data = ""] = url.match(/^data:([^;,]*);base64,([^]*)$/) ?? [];
    return { media_type, data };
}

const fits = ({ media_type, data }: Picture) =>
    /^image\/(png|jpeg|webp|gif)$/.test(media_type) && data.length <= mostCharacters;

const urlOf = (file: File) =>
    new Promise<string>((resolve, reject) => {
        const reader = new FileReader();
        reader.onerror = reject;
        reader.onload = () => resolve(String(reader.result));
        reader.readAsDataURL(file);
    });

/** Draws the picture again, so that its longest side has at most this many pixels. */
function drawn(image: HTMLImageElement, longest: number): Picture {
    const scale = Math.min(1, longest / Math.max(image.naturalWidth, image.naturalHeight));
    const canvas = document.createElement("canvas");
    canvas.width = Math.max(1, Math.round(image.naturalWidth * scale));
    canvas.height = Math.max(1, Math.round(image.naturalHeight * scale));
    const paper = canvas.getContext("2d")!;
    paper.fillStyle = "white"; // JPEG has no transparency
    paper.fillRect(0, 0, canvas.width, canvas.height);
    paper.drawImage(image, 0, 0, canvas.width, canvas.height);
    return pictureFrom(canvas.toDataURL("image/jpeg", 0.9));
}

/** Makes a picture smaller if it is too large, and changes a format that models don't read. */
async function read(file: File): Promise<Picture> {
    try {
        const image = new Image();
        image.src = await urlOf(file);
        await image.decode();
        const picture = pictureFrom(image.src);
        if (fits(picture)) return picture;
        // Models see no more than this. A noisy picture may still be too large then.
        for (let longest = 2048; ; longest /= 2) {
            const smaller = drawn(image, longest);
            if (fits(smaller)) return smaller;
            if (longest < 256) throw 0;
        }
    } catch {
        throw `读不了图片 ${file.name}`;
    }
}

/** Returns the files that the user pastes. In the window, the event has no pictures, but the clipboard
 * gives them to a page that asks during the event. */
export async function pasted({ files, types }: DataTransfer): Promise<File[]> {
    if (files.length || types.length) return [...files];
    const items = await navigator.clipboard.read().catch(() => []);
    const pictures = items.map(async (item) => {
        const type = item.types.find((one) => one.startsWith("image/"));
        return type ? [new File([await item.getType(type)], "剪贴板", { type })] : [];
    });
    return (await Promise.all(pictures)).flat();
}

/** Throws the text to show when a file is no picture, or when there are too many. `count` pictures are
 * there already. */
export function readPictures(files: File[], count: number): Promise<Picture[]> {
    if (count + files.length > most) throw `一次最多贴 ${most} 张图`;
    return Promise.all(files.map(read));
}
