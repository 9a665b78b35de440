// Where every window and every browser begins.
import { render } from "preact";
import { useEffect, useState } from "preact/hooks";
import "./tokens.css";
import { inWindow, token } from "./invoke";
import "./keys";
import "./remember";
import { Frame } from "./parts/Frame";
import { Login } from "./parts/Login";
import { Pet } from "./pet/Pet";
import { PetMenu } from "./pet/PetMenu";

// Whoever has to log in again in the middle of something finds it as it was.
const App = () => {
    const inside = inWindow || token.value !== "";
    const [entered, enter] = useState(inside);
    useEffect(() => enter(entered || inside), [inside]);
    return (
        <>
            {!inside && <Login />}
            {entered && (
                <div hidden={!inside} style={{ height: "100%" }}>
                    <Frame />
                </div>
            )}
        </>
    );
};

// One script serves all windows: the mascot's two have pages of their own.
const windows: Record<string, () => preact.JSX.Element | null> = {
    "/overlay.html": Pet,
    "/menu.html": PetMenu,
};
const Page = windows[location.pathname] ?? App;

render(<Page />, document.body);
